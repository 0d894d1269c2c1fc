/*
 * Reads and saves the map that ties rows of a context to values of a farm's enumerations. A save
 * compares the sent map with the stored one by row key, then `write` inserts, updates or removes
 * row by row. The rule of one list for a context is checked last, in the same transaction.
 */
import { type Doc, Failure, ownedAlive, ownedWhere, unchangedSince } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Enumerations, EnumerationValues } from '../data/enumerations.ts'
import {
  EnumerationsMap,
  EnumerationsMapApi,
  type EnumerationsMapRow,
  type MappedValues,
  rowKey,
} from '../data/enumerationsMap.ts'
import type { EnumerationsMapEntry } from '../data/schemas/enumerations.ts'
import { listed } from './records.ts'

type Entry = Doc<typeof EnumerationsMapEntry>

answer(EnumerationsMapApi.findByFilters, ({ context, ...asked }) =>
  listed(EnumerationsMap.find(ownedWhere({ context })).fetch(), asked),
)

/**
 * Cuts rows down to the two fields that are compared, so a stored row's _id doesn't count as a
 * difference.
 */
const told = (rows: ReadonlyMap<string, Entry>): Record<string, MappedValues> =>
  Object.fromEntries(
    [...rows].map(([key, { enumeration_id, enumeration_values }]) => [key, { enumeration_id, enumeration_values }]),
  )

answer(EnumerationsMapApi.save, ({ map, before }) =>
  transact(() => {
    const stored = new Map(
      EnumerationsMap.find(ownedWhere())
        .fetch()
        .map(row => [rowKey(row), row]),
    )
    // A row without values counts as none, so `write` removes the stored one.
    const wanted = new Map(map.filter(row => row.enumeration_values.length).map(row => [rowKey(row), row]))
    unchangedSince({ _id: '', ...told(stored) }, before, told(wanted))
    // With `before`, only the rows that the form knew are touched. Without it, stored a, b and
    // wanted b, c give three keys: a is removed, b updated and c inserted.
    const changed = before ? Object.keys(before) : [...stored.keys(), ...wanted.keys()]
    for (const key of new Set(changed)) write(stored.get(key), wanted.get(key))
    // This has to wait for the last row: a context that moves to another list has rows of both
    // until then.
    oneListForEach()
  }),
)

function write(stored: EnumerationsMapRow | undefined, wanted: Entry | undefined): void {
  if (!wanted) return void (stored && EnumerationsMap.remove(stored._id))
  const { enumeration_id, enumeration_values } = wanted
  if (!Enumerations.findOne(enumeration_id && ownedAlive(enumeration_id)))
    throw new Failure(404, 'definitions.enumerations.gone')
  // of another list they would name something else, or nothing
  const known = EnumerationValues.find({ enumeration_id, _id: { $in: enumeration_values } }).frozen()
  // Ids that aren't found in the list are dropped without an error, and the order of the others
  // stays. Deleted values pass, as the query doesn't leave them out.
  const values = { enumeration_id, enumeration_values: enumeration_values.filter(id => known.some(v => v._id === id)) }
  if (!stored) EnumerationsMap.insert({ ...wanted, ...values })
  else EnumerationsMap.update(stored._id, { $set: values })
}

/** Whoever reads the map takes the list of one row for that of all the others. */
function oneListForEach(): void {
  for (const context of EnumerationsMap.distinct('context', ownedWhere()))
    if (EnumerationsMap.distinct('enumeration_id', ownedWhere({ context })).length > 1)
      throw new Failure(409, 'definitions.map.otherList')
}
