import { Worker } from 'node:worker_threads'
import type { CoverageAnswer, CoverageQuestion } from './covered.worker.ts'

interface Waiting {
  resolve(areas: number[]): void
  reject(failure: Error): void
}

let worker: Worker | undefined
let asked = 0
const waiting = new Map<number, Waiting>()

/** Hectares of each field that a machine has worked; none at all if it has not driven. */
export function coveredAreas(question: Omit<CoverageQuestion, 'id'>): Promise<number[]> {
  worker ??= started()
  const id = ++asked
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject })
    worker?.postMessage({ id, ...question } satisfies CoverageQuestion)
  })
}

function started(): Worker {
  const made = new Worker(new URL('./covered.worker.ts', import.meta.url))
  made.unref()
  made.on('message', ({ id, areas, failure }: CoverageAnswer) => {
    const asker = waiting.get(id)
    waiting.delete(id)
    if (areas) asker?.resolve(areas)
    else asker?.reject(new Error(failure))
  })
  made.on('error', (error: Error) => {
    // the next question starts another one
    worker = undefined
    for (const { reject } of waiting.values()) reject(error)
    waiting.clear()
  })
  return made
}
