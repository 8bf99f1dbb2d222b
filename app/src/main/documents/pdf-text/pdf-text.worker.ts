/*
 * Reads the PDF whose path is workerData and posts the result back.
 */
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { extractPdfText } from '.'

void extractPdfText(readFileSync(workerData)).then(text => parentPort?.postMessage(text))
