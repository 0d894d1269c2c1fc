import { copy, entryMatcher, isIndex, isRecord, same } from './selector.ts'
import type { Document, Modifier } from './types.ts'

type Holder = Record<string, unknown>

/**
 * The document after a change. The given one stays as it was and shares with the new one what the change leaves alone,
 * so hooks and live queries have before and after at no cost.
 */
export function modify(doc: Document, modifier: Modifier): Document {
  const fresh = new Set<unknown>() // copies made here, which may be written to
  const changed = { ...doc }
  fresh.add(changed)
  for (const [operator, changes] of Object.entries(modifier)) {
    const change = operators[operator as keyof Modifier]
    if (!Object.hasOwn(operators, operator)) throw new Error(`A change knows no ${operator}`)
    for (const [path, operand] of Object.entries((changes as Holder | undefined) ?? {})) {
      const steps = path.split('.')
      if (steps.some(step => step === '__proto__' || step.startsWith('$')))
        throw new Error(`No document has a field ${path}`)
      const last = steps.pop()!
      const holder = holderAt(changed, steps, operator !== '$unset' && operator !== '$pull', fresh, path)
      if (holder) change(holder, last, operand, path)
    }
  }
  if (changed._id !== doc._id) throw new Error('The id of a document never changes')
  return changed
}

/** The record or list that holds the last step, copied along the way; undefined where there is none and none is made. */
function holderAt(doc: Holder, steps: string[], make: boolean, fresh: Set<unknown>, path: string): Holder | undefined {
  let holder = doc
  for (const step of steps) {
    const found = own(holder, step)
    const missing = found === undefined || found === null
    if (!missing && !isRecord(found) && !Array.isArray(found)) {
      if (!make) return undefined
      throw new Error(`${path}: ${step} holds a single value`)
    }
    if (missing && !make) return undefined
    let next = found as Holder | unknown[]
    if (!fresh.has(next)) {
      next = Array.isArray(next) ? [...next] : { ...next }
      fresh.add(next)
      put(holder, step, next, path)
    }
    holder = next as Holder
  }
  return holder
}

const own = (holder: Holder, step: string) => (Object.hasOwn(holder, step) ? holder[step] : undefined)

/** Entries that a list may grow by at once. Each takes room, and a single change may name thousands of lists. */
const WIDEST_GAP = 100

function put(holder: Holder, step: string, value: unknown, path: string) {
  if (Array.isArray(holder)) {
    if (!isIndex(step) || Number(step) > holder.length + WIDEST_GAP)
      throw new Error(`${path}: a list has no field ${step}`)
    while (holder.length < Number(step)) holder.push(null)
  }
  holder[step] = value
}

function remove(holder: Holder, step: string) {
  // the other entries of a list keep their places
  if (!Array.isArray(holder)) delete holder[step]
  else if (Object.hasOwn(holder, step) && isIndex(step)) (holder as unknown[])[Number(step)] = null
}

type Operator = (holder: Holder, step: string, operand: unknown, path: string) => void

const operators: Record<keyof Modifier, Operator> = {
  $set(holder, step, value, path) {
    if (value === undefined) remove(holder, step)
    else put(holder, step, copy(value), path)
  },
  $unset: remove,
  $inc(holder, step, by, path) {
    const value = own(holder, step) ?? 0
    if (typeof value !== 'number' || typeof by !== 'number') throw new Error(`${path}: only numbers can be raised`)
    put(holder, step, value + by, path)
  },
  $push(holder, step, added, path) {
    const entries = own(holder, step) ?? []
    if (!Array.isArray(entries)) throw new Error(`${path} is no list`)
    const several = isRecord(added) && Array.isArray(added.$each) ? (added.$each as unknown[]) : [added]
    put(holder, step, [...(entries as unknown[]), ...copy(several)], path)
  },
  $pull(holder, step, condition, path) {
    const entries = own(holder, step)
    if (entries === undefined || entries === null) return
    if (!Array.isArray(entries)) throw new Error(`${path} is no list`)
    const goes = isRecord(condition) ? entryMatcher(condition) : (entry: unknown) => same(entry, condition)
    put(
      holder,
      step,
      (entries as unknown[]).filter(entry => !goes(entry)),
      path,
    )
  },
}
