import { areas, type Kept } from '../../areas/browser/area.ts'
import { isMissing } from '../../areas/browser/whenNeeded.ts'
import type { Document } from '../../documents/types.ts'
import { idsIn, waitingChanges } from '../../link/browser/calls.ts'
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

/** What was stored from this device since the server was last asked. */
interface Stored {
  at: Date
  method: string
  result: unknown
  params?: readonly unknown[] | undefined
}
const storedSince = 'stored/'
async function news(): Promise<[key: string, stored: Stored][]> {
  const keys = (await area.keys()).filter(key => key.startsWith(storedSince))
  const held = await Promise.all(keys.map(async key => [key, await area.getItem<Stored>(key)] as const))
  return held.flatMap(([key, stored]): [string, Stored][] => (stored ? [[key, stored]] : []))
}

/** A device without room keeps the last one. */
export async function remember(memory: Memory): Promise<void> {
  try {
    await area.setItem(ALL, memory)
    for (const [key, { at }] of await news()) if (at < memory.at) await area.removeItem(key)
  } catch (fault) {
    console.warn(fault)
  }
}
/** Whether the device knows anything of the farm yet. */
export const knowsFarm = async (): Promise<boolean> => (await area.keys()).includes(ALL)
export const forget = (): Promise<unknown> => area.removeItem(ALL).catch(console.warn)

/** Forms ask for today's state, which yesterday had another date. */
const questionOf = (params: readonly unknown[]) => encode(params).replace(/\{"\$date":-?\d+\}/g, '0')

async function allKept<Part extends 'finders' | 'stored' | 'shown' | 'deletes'>(
  part: Part,
): Promise<NonNullable<Kept[Part]>> {
  const kept = await Promise.all(areas.flatMap(area => area.keeps?.() ?? []))
  return Object.assign({}, ...kept.map(each => each.default[part])) as NonNullable<Kept[Part]>
}

/** The signal may go with the next step, long before the server is asked anew. */
export async function rememberStored(
  seed: string,
  method: string,
  result: unknown,
  params?: readonly unknown[],
): Promise<void> {
  const at = new Date()
  const deletes = method in (await allKept('deletes'))
  if (deletes || method in { ...(await allKept('stored')), ...(await allKept('shown')) })
    await area
      .setItem<Stored>(storedSince + seed, { at, method, result, ...(deletes && { params }) })
      .catch(console.warn)
}

/** Ids of the records that are deleted once these changes are made. */
function goneWith(
  changes: readonly Pick<Stored, 'method' | 'params'>[],
  deletes: NonNullable<Kept['deletes']>,
): ReadonlySet<unknown> {
  const gone = new Set<unknown>()
  for (const { method, params = [] } of changes) {
    if (!deletes[method]) continue
    const isGone = deletes[method](params[0] as never)
    for (const id of idsIn(params[0]))
      if (isGone) gone.add(id)
      else gone.delete(id)
  }
  return gone
}
const without = (gone: ReadonlySet<unknown>, known: unknown): unknown =>
  Array.isArray(known) ? known.filter(each => !gone.has((each as Partial<Document> | null)?._id)) : known

async function withNews({ at, answers, documents }: Memory) {
  const takers = await allKept('stored')
  const deletes = await allKept('deletes')
  const since = (await news())
    .map(([, stored]) => stored)
    .filter(stored => stored.at >= at)
    .sort((one, other) => +one.at - +other.at)
  const shown = since.flatMap(({ method, result }): Memory['documents'] =>
    takers[method] || deletes[method] ? [] : [[method, result as Document[]]],
  )
  const gone = goneWith(since, deletes)
  return {
    /** What waits to be deleted may still be refused or taken back. */
    gone: () => goneWith([...since, ...waitingChanges()], deletes),
    // of a document that is there twice the first one holds
    documents: [...shown.reverse(), ...documents].map(([name, held]): Memory['documents'][number] => [
      name,
      held.filter(({ _id }) => !gone.has(_id)),
    ]),
    answers: since.reduce((known, { method, result }) => {
      const taker = takers[method]
      return known.map(([name, params, answer]) =>
        name === taker?.in && !answer.error
          ? [name, params, { result: taker.take(answer.result as never, result as never) }]
          : [name, params, answer],
      )
    }, answers),
  }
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
    const { at, subscriptions } = memory
    const { answers, documents, gone } = await withNews(memory)
    const finders = await allKept('finders')
    return {
      at,
      subscriptions: new Map(Object.entries(subscriptions)),
      documents,
      answer(method, params) {
        const finder = finders[method]
        const held = [finder?.in ?? []].flat().map(each => answers.find(([name]) => name === each)?.[2])
        if (finder && held[0] && !held[0].error) {
          const known = held.map(answer => without(gone(), answer?.result))
          const find = () => finder.find((known.length > 1 ? known : known[0]) as never, ...(params as never[]))
          // it may know more than was held
          return found(() => without(gone(), find()))
        }
        return answers.find(([name, asked]) => name === method && questionOf(asked) === questionOf(params))?.[2]
      },
    }
  } catch (fault) {
    console.warn('What the device remembers could not be read:', fault)
    // without a signal a part of the program may be missing that reads it
    if (!isMissing(fault as Error)) await forget()
    return undefined
  }
}
