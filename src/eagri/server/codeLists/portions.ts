import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { Row } from './entries.ts'

/** The records of a register's file, some at a time. It is read in a thread of its own, which waits until it is asked. */
export async function* portionsOf(file: string): AsyncGenerator<Row[]> {
  const reader = new Worker(new URL('./portions.worker.ts', import.meta.url), { workerData: file })
  try {
    for (;;) {
      reader.postMessage('next')
      const [rows] = (await once(reader, 'message')) as [Row[] | undefined]
      if (!rows) return
      yield rows
    }
  } finally {
    await reader.terminate()
  }
}
