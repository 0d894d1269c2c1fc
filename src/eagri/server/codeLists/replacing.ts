import {
  type AnyRecord,
  type Document,
  type Modifier,
  type Options,
  same,
  type Selector,
} from '../../../platform/data.ts'
import { transact } from '../../../platform/server.ts'

interface Register {
  readonly name: string
  readonly schema: AnyRecord
  find(asked: Selector, options?: Options): { fetch(): Document[] }
  insert(entry: never): string
  update(asked: Selector, change: Modifier): number
  remove(asked: Selector): number
}

type Entry = Document & { user_id?: string; company_id?: string; archived?: Date }
/** Told here, as the database would look through all shared entries for each portion. */
const isShared = ({ user_id, company_id }: Entry) => !user_id && !company_id
/** Entries that are looked through at once for what the register has dropped. */
const PAGE = 50

/**
 * Puts a new list in place of the register's entries, portion by portion; what farms have added stays. What the register
 * has dropped is offered no more, but works of past years name it and need its contents. That comes last, and a list
 * without a sound entry is no register: whatever goes wrong, farms keep what they have.
 */
export function replacement(register: object) {
  const of = register as Register
  const named = new Set<unknown>()
  let isSoundList = false

  function take(list: readonly Document[]): void {
    // an entry that came spoilt keeps its former state
    for (const entry of list) named.add(entry?._id)
    const entries = list.filter(entry => isSound(of, entry))
    if (!entries.length) return
    isSoundList = true
    transact(() => {
      const known = of.find({ _id: { $in: entries.map(({ _id }) => _id) } }).fetch()
      const former = new Map(known.filter(isShared).map(entry => [entry._id, entry]))
      for (const entry of entries) {
        const before = former.get(entry._id)
        if (!before) of.insert(entry as never)
        else if (!same(before, entry)) of.update({ _id: entry._id }, { $set: entry, $unset: without(before, entry) })
      }
    })
  }

  /** Each step drops what is missing among some entries, and others may have their turn after it. */
  function* drop(): Generator<void> {
    if (!isSoundList) throw new Error(`${of.name}: the list that came has no entry that can be used`)
    const isKept = 'archived' in of.schema.fields
    for (let last = ''; ;) {
      const page: Entry[] = of.find({ _id: { $gt: last } }, { sort: { _id: 1 }, limit: PAGE }).fetch()
      transact(() => {
        for (const { _id } of page.filter(entry => isShared(entry) && !entry.archived && !named.has(entry._id)))
          if (isKept) of.update({ _id }, { $set: { archived: new Date() } })
          else of.remove({ _id })
      })
      if (page.length < PAGE) return
      last = page.at(-1)!._id
      yield
    }
  }

  return { take, drop }
}

/** The same at one stroke, for short lists. */
export function replaceRegister(register: object, list: readonly Document[]): void {
  transact(() => {
    const { take, drop } = replacement(register)
    take(list)
    for (const _ of drop());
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
