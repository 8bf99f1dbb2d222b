import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { extractPdfText } from '.'

parentPort?.postMessage(extractPdfText(readFileSync(workerData)).text)
