import { type AnyRecord, type Document, type Modifier, same, type Selector } from '../../../platform/data.ts'
import { transact } from '../../../platform/server.ts'

interface Register {
  readonly name: string
  readonly schema: AnyRecord
  find(asked: Selector): { fetch(): Document[] }
  insert(entry: never): string
  update(asked: Selector, change: Modifier): number
  remove(asked: Selector): number
}

const SHARED = { user_id: null, company_id: null }

/**
 * Puts the new list in place of the register's entries; what farms have added stays. What the register has dropped is
 * offered no more, but works of past years name it and need its contents. It happens at one stroke, and a
 * list without a sound entry is no register: whatever goes wrong, farms keep the one they have.
 */
export function replaceRegister(register: object, list: unknown): void {
  const of = register as Register
  if (!Array.isArray(list)) throw new Error(`${of.name}: what came is no list`)
  const entries = (list as Document[]).filter(entry => isSound(of, entry))
  if (!entries.length) throw new Error(`${of.name}: the list that came has no entry that can be used`)
  // an entry that came spoilt keeps its former state
  const named = new Set((list as Partial<Document>[]).map(entry => entry?._id))
  transact(() => {
    const former = new Map(
      of
        .find(SHARED)
        .fetch()
        .map(entry => [entry._id, entry]),
    )
    for (const entry of entries) {
      const before = former.get(entry._id)
      if (!before) of.insert(entry as never)
      else if (!same(before, entry)) of.update({ _id: entry._id }, { $set: entry, $unset: without(before, entry) })
    }
    for (const [_id, { archived }] of former) {
      if (named.has(_id) || archived) continue
      if ('archived' in of.schema.fields) of.update({ _id }, { $set: { archived: new Date() } })
      else of.remove({ _id })
    }
  })
}

const without = (before: Document, entry: Document) =>
  Object.fromEntries(
    Object.keys(before)
      .filter(key => !(key in entry))
      .map(key => [key, 1]),
  )

function isSound(of: Register, entry: Document): boolean {
  const faults =
    typeof entry?._id === 'string' && entry._id ? of.schema.faults(entry) : [{ name: '_id', type: 'required' }]
  if (faults.length) console.error(`${of.name}: an entry is left out`, entry?._id, JSON.stringify(faults))
  return !faults.length
}
