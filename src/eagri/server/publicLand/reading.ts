import { Worker } from 'node:worker_threads'
import type { Element } from '../ministry/answers.ts'
import type { PublicFile } from './reading.worker.ts'

const patience = 120_000
const megabytes = 1500

const readApart = (file: PublicFile): Promise<Element[]> =>
  new Promise((resolve, reject) => {
    const thread = new Worker(new URL('./reading.worker.ts', import.meta.url), {
      workerData: file,
      resourceLimits: { maxOldGenerationSizeMb: megabytes },
    })
    const late = setTimeout(() => void thread.terminate(), patience)
    thread.on('message', resolve)
    thread.on('error', reject)
    thread.on('exit', () => {
      clearTimeout(late)
      reject(new Error(`${file.url} could not be read in time`))
    })
  })

let last: Promise<unknown> = Promise.resolve()

/** Elements of a public file; none where there is no such file. One is read after the other, as each may take much memory. */
export function elementsOf(file: PublicFile): Promise<Element[]> {
  const reading = last.then(() => readApart(file))
  last = reading.catch(() => undefined)
  return reading
}
