/** Joins Word files beside the event loop: large ones take seconds. */
import { parentPort, workerData } from 'node:worker_threads'
import { writeWholeFile } from '../../system/whole-files'
import { type Joining, joinedWordFile } from './word-joining'

const { target, ...joining } = workerData as Joining & { target: string }

void writeWholeFile(target, joinedWordFile(joining)).then(() => parentPort!.postMessage('joined'))
