import { Worker } from 'node:worker_threads'

const patience = 120_000
const megabytes = 1500

/** What a worker makes of the data, in a thread of its own, so that the server goes on answering meanwhile. */
export const workApart = <T>(worker: URL, data: object): Promise<T> =>
  new Promise((resolve, reject) => {
    const thread = new Worker(worker, { workerData: data, resourceLimits: { maxOldGenerationSizeMb: megabytes } })
    const late = setTimeout(() => void thread.terminate(), patience)
    thread.on('message', resolve)
    thread.on('error', reject)
    thread.on('exit', () => {
      clearTimeout(late)
      reject(new Error('It could not be read in time'))
    })
  })
