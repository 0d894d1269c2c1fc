import { areas, type Kept } from '../../areas/browser/area.ts'
import type { Document } from '../../documents/types.ts'
import type { Answered, StandIn } from '../../link/browser/link.ts'
import { encode, type WireError } from '../../link/wire.ts'
import type { Failure } from '../../methods/failure.ts'
import { storageArea } from '../../storage/browser/storage.ts'

/** What the server last said to this person of all that his forms ask. */
export interface Memory {
  at: Date
  /** By the names of the publications: null, or why they gave nothing. */
  subscriptions: Record<string, WireError | null>
  documents: [collection: string, documents: Document[]][]
  answers: [method: string, params: unknown[], answer: Answered][]
}

// one piece, so that it is of one moment: what is half written counts for nothing. It goes with its person
const area = storageArea('MEMORY')
const ALL = 'all'

/** A device without room keeps the last one. */
export const remember = (memory: Memory): Promise<unknown> => area.setItem(ALL, memory).catch(console.warn)
export const forget = (): Promise<unknown> => area.removeItem(ALL).catch(console.warn)

/** Forms ask for today's state, which yesterday had another date. */
const questionOf = (params: readonly unknown[]) => encode(params).replace(/\{"\$date":-?\d+\}/g, '0')

async function finders(): Promise<NonNullable<Kept['finders']>> {
  const kept = await Promise.all(areas.flatMap(area => area.keeps?.() ?? []))
  return Object.assign({}, ...kept.map(each => each.default.finders)) as Awaited<ReturnType<typeof finders>>
}

function found(find: () => unknown): Answered {
  try {
    return { result: find() }
  } catch (failure) {
    const { error, reason, message } = failure as Failure
    return { error: { error, reason, message } }
  }
}

/** Nothing where the device knows nothing of whoever is here, or can't be read. */
export async function recall(): Promise<(StandIn & Pick<Memory, 'documents'>) | undefined> {
  try {
    const memory = await area.getItem<Memory>(ALL)
    if (!memory) return undefined
    const { at, subscriptions, documents, answers } = memory
    const find = await finders()
    return {
      at,
      subscriptions: new Map(Object.entries(subscriptions)),
      documents,
      answer(method, params) {
        const finder = find[method]
        const [, , held] = (finder && answers.find(([name]) => name === finder.in)) ?? []
        if (finder && held && !held.error) return found(() => finder.find(held.result as never, ...(params as never[])))
        return answers.find(([name, asked]) => name === method && questionOf(asked) === questionOf(params))?.[2]
      },
    }
  } catch (fault) {
    console.warn('What the device remembers could not be read:', fault)
    await forget()
    return undefined
  }
}
