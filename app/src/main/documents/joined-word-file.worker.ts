import { parentPort, workerData } from 'node:worker_threads'
import { writeWholeFile } from '../../system/whole-files'
import { joinedWordFile } from './word-joining'

const { files, target } = workerData as { files: (string | Uint8Array)[]; target: string }

void writeWholeFile(target, joinedWordFile(files)).then(() => parentPort!.postMessage('joined'))
