// What the crops of the farm's land were before they were recorded for a sowing. Once that is taken back they are the same again, as if
// it had never been written down, unless something else has changed them since.

import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import {
  collection,
  currentCaller,
  Failure,
  flag,
  free,
  list,
  ownedWhere,
  record,
  same,
  text,
} from '../../platform/data.ts'
import { type FieldCrop, FieldCrops } from './cropRecords.ts'

/** As it is now, and as it was where it is put right. */
export type NamesOfSowing = string[]

/** Nothing `before` is a crop that was recorded anew, nothing `now` one that was deleted. */
export interface ChangedCrop {
  _id: string
  before?: FieldCrop | undefined
  now?: FieldCrop | undefined
}

const CropsForSowings = collection(
  'Orvana.CropsForSowings',
  record({
    ...SchemaDefs.base(),
    /** As `nameOfSowing` names it. */
    sowing: text(),
    crops: list(free<ChangedCrop>()),
    /** Others have changed these crops between two changes for the sowing: nobody knows any more how they were without it. */
    mixed: flag().optional(),
  }),
  { grows: true, indexes: ['sowing'] },
)

let noted: Map<string, ChangedCrop> | undefined
function note(_id: string, before: FieldCrop | undefined, now: FieldCrop | undefined): void {
  const first = noted?.get(_id)
  noted?.set(_id, { _id, before: first ? first.before : before, now })
}
FieldCrops.after.insert.push(crop => note(crop._id, undefined, crop))
FieldCrops.after.update.push((crop, before) => note(crop._id, before, crop))
FieldCrops.after.remove.push(crop => note(crop._id, crop, undefined))

/** When a crop was written last says nothing of it. */
const isAs = (one: FieldCrop | undefined, other: FieldCrop | undefined): boolean =>
  one && other ? same({ ...one, updated: null }, { ...other, updated: null }) : one === other

function keep([sowing = '', former]: NamesOfSowing, changes: readonly ChangedCrop[]): void {
  if (!changes.length) return
  const kept = CropsForSowings.findOne(ownedWhere({ sowing: { $in: [sowing, former ?? sowing] } }))
  const crops = new Map(kept?.crops.map(crop => [crop._id, crop]))
  const isChanged = ({ _id, before }: ChangedCrop) => crops.has(_id) && !isAs(crops.get(_id)!.now, before)
  // a sowing that is put right may have got its crop by other ways
  const mixed = !!kept?.mixed || (!kept && !!former) || changes.some(isChanged)
  for (const { _id, before, now } of changes)
    crops.set(_id, { _id, before: crops.has(_id) ? crops.get(_id)!.before : before, now })
  const all = { sowing, crops: [...crops.values()], mixed }
  if (kept) CropsForSowings.update(kept._id, { $set: all })
  else CropsForSowings.insert(all)
}

/** Changes crops for a sowing, and keeps what they were. */
export function forSowing<R>(names: NamesOfSowing | undefined, change: () => R): R {
  if (noted || !names?.length || currentCaller().isSimulation) return change()
  if (!names.every(name => typeof name === 'string')) throw new Failure(501, 'common.badArguments')
  noted = new Map()
  try {
    const done = change()
    keep(names, [...noted.values()])
    return done
  } finally {
    noted = undefined
  }
}

/** What was changed for a sowing, if all of that still stands as it was left. */
export function changedFor(sowing: string): { crops: readonly ChangedCrop[]; since: Date } | undefined {
  const kept = CropsForSowings.findOne(ownedWhere({ sowing }))
  const isAsLeft = ({ _id, now }: ChangedCrop) => isAs(FieldCrops.findOne(_id), now)
  return kept && !kept.mixed && kept.crops.every(isAsLeft)
    ? { crops: kept.crops, since: kept.updated ?? kept.created }
    : undefined
}

/** Has these crops as they were before the sowing; somebody else may have taken that back already. */
export function asBeforeSowing(sowing: string): void {
  if (!changedFor(sowing) && CropsForSowings.find(ownedWhere({ sowing })).count())
    throw new Failure('common.changedMeanwhile')
  for (const { _id, before, now } of changedFor(sowing)?.crops ?? []) {
    if (!before) FieldCrops.remove(_id)
    else if (!now) FieldCrops.insert(before)
    else {
      const added = Object.keys(now).filter(name => !(name in before))
      const $unset = Object.fromEntries(added.map(name => [name, true]))
      FieldCrops.update(_id, { $set: before, ...(added.length && { $unset }) })
    }
  }
  CropsForSowings.remove(ownedWhere({ sowing }))
}
