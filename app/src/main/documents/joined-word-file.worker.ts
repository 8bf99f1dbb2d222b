/** Joins Word files beside the event loop: large ones take seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { writeWholeFile } from '../../system/whole-files'
import { joinedWordFile, type WordFile } from './word-joining'

const { target, files } = workerData as { files: readonly WordFile[]; target: string }

void writeWholeFile(target, joinedWordFile(files)).then(() => parentPort!.postMessage('joined'))
