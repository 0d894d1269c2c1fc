import type { CoveredArea } from './covered.ts'
import type { StripAnswer, StripQuestion } from './messages.ts'

interface Waiting {
  resolve: (answer: never) => void
  reject: (failure: Error) => void
  onProgress: ((chunk: number, chunks: number) => void) | undefined
}

const waiting = new Map<number, Waiting>()
let worker: Worker | undefined
let asked = 0

function open(): Worker {
  const made = new Worker(new URL('./lineBuffer.worker.ts', import.meta.url), { type: 'module' })
  made.onmessage = ({ data }: MessageEvent<StripAnswer>) => {
    const question = waiting.get(data.id)
    if (!question) return
    if ('progress' in data) return question.onProgress?.(...data.progress)
    waiting.delete(data.id)
    if ('failure' in data) question.reject(new Error(data.failure))
    else question.resolve(('strip' in data ? data.strip : data.covered) as never)
  }
  // without its code it can answer nobody, and the next question tries anew
  made.onerror = ({ message }) => {
    made.terminate()
    worker = undefined
    for (const { reject } of waiting.values()) reject(new Error(message || 'The worker could not be started'))
    waiting.clear()
  }
  return made
}

export function ask<T>(question: Omit<StripQuestion, 'id'>, onProgress?: Waiting['onProgress']): Promise<T> {
  worker ??= open()
  const id = ++asked
  const answer = new Promise<T>((resolve, reject) => waiting.set(id, { resolve, reject, onProgress }))
  // a reactive outline cannot leave the page
  worker.postMessage(JSON.parse(JSON.stringify({ ...question, id })))
  return answer
}

/** Long computations beside the page. Every question gets its own answer, however many are asked at once. */
export const AreaWorker = {
  covered: (question: Omit<StripQuestion, 'id'>, onProgress?: Waiting['onProgress']) =>
    ask<CoveredArea>(question, onProgress),
}
