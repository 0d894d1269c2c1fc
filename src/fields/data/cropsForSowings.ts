// What the crops of the farm's land were before they were recorded for a sowing. Once that is taken back they are the same again, as if
// it had never been written down, unless something else has changed them since.

import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import {
  addUnder,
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
import { type FieldCrop, FieldCrops, onField } from './cropRecords.ts'
import { alive } from './validity.ts'

/** `before` is missing for a crop that was made for the sowing, and `now` for one that was deleted for it. */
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
    /** The field or group that has these crops. */
    place: text(),
    crops: list(free<ChangedCrop>()),
    /** The other crops there, in short. If they differ later, somebody has reckoned with the sowing, and it can't be taken back exactly. */
    beside: list(text()),
    /** Something else has changed them between two changes for the sowing: nobody knows any more how they were without it. */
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

/** The crops of a field, or of a group, without those that were changed for the sowing anywhere. */
function besideOn(place: string, changed: ReadonlySet<string>): string[] {
  const there = { $or: [onField(place, currentCaller().userId), { land_areas_group_id: place }] }
  return FieldCrops.find(ownedWhere({ ...alive, $and: [there] }))
    .frozen()
    .filter(({ _id }) => !changed.has(_id))
    .map(({ _id, crop_id, valid_from, valid_to, covered_area }) =>
      [_id, crop_id, Number(valid_from), Number(valid_to ?? 0), covered_area ?? 0].join(' '),
    )
    .sort()
}

function keep([sowing = '', former]: readonly string[], changes: readonly ChangedCrop[]): void {
  // where it is put right in place, what was there before it can't be restored any more
  if (former) CropsForSowings.remove(ownedWhere({ sowing: { $in: [sowing, former] }, mixed: null }))
  const byPlace = new Map<string, ChangedCrop[]>()
  for (const change of changes) {
    const { land_area_id, land_areas_group_id } = (change.before ?? change.now)!
    addUnder(byPlace, land_area_id ?? land_areas_group_id ?? '', change)
  }
  for (const [place, changed] of byPlace) {
    const kept = CropsForSowings.findOne(ownedWhere({ sowing, place }))
    const crops = new Map(kept?.crops.map(crop => [crop._id, crop]))
    const isOther = ({ _id, before }: ChangedCrop) => crops.has(_id) && !isAs(crops.get(_id)!.now, before)
    const mixed = !!former || !!kept?.mixed || changed.some(isOther)
    for (const { _id, before, now } of changed)
      crops.set(_id, { _id, before: crops.has(_id) ? crops.get(_id)!.before : before, now })
    const all = [...crops.values()]
    const values = {
      crops: mixed ? [] : all,
      beside: mixed ? [] : besideOn(place, new Set(crops.keys())),
      mixed: mixed || undefined,
    }
    if (kept) CropsForSowings.update(kept._id, { $set: values })
    else CropsForSowings.insert({ sowing, place, ...values })
  }
}

/** Changes crops for a sowing, by the name that it has and the one that it had if it is put right, and keeps what they were. */
export function forSowing(names: readonly string[], change: () => void): void {
  if (!names.length || currentCaller().isSimulation) return change()
  noted = new Map()
  try {
    change()
    keep(names, [...noted.values()])
  } finally {
    noted = undefined
  }
}

/** What was changed for a sowing, if all of its land still stands as it was left. */
export function changedFor(sowing: string): readonly ChangedCrop[] | undefined {
  const kept = CropsForSowings.find(ownedWhere({ sowing })).fetch()
  const changed = kept.flatMap(({ crops }) => crops)
  const ids = new Set(changed.map(({ _id }) => _id))
  const isAsLeft = ({ place, crops, beside, mixed }: (typeof kept)[number]) =>
    !mixed &&
    crops.every(({ _id, now }) => isAs(FieldCrops.findOne(_id), now)) &&
    same(
      besideOn(place, ids),
      beside.filter(crop => !ids.has(crop.split(' ', 1)[0]!)),
    )
  return kept.length && kept.every(isAsLeft) ? changed : undefined
}

/**
 * Has these crops as they were before the sowing, and gives those that are gone with it. Undefined where nothing is known of it: somebody
 * else may have taken it back already.
 */
export function asBeforeSowing(sowing: string): FieldCrop[] | undefined {
  const changed = changedFor(sowing)
  if (!changed && CropsForSowings.find(ownedWhere({ sowing })).count()) throw new Failure('common.changedMeanwhile')
  for (const { _id, before, now } of changed ?? []) {
    if (!before) FieldCrops.remove(_id)
    else if (!now) FieldCrops.insert(before)
    else {
      const added = Object.keys(now).filter(name => !(name in before))
      const $unset = Object.fromEntries(added.map(name => [name, true]))
      FieldCrops.update(_id, { $set: before, ...(added.length && { $unset }) })
    }
  }
  CropsForSowings.remove(ownedWhere({ sowing }))
  return changed?.flatMap(({ before, now }) => (before || !now || now.parent_id ? [] : now))
}
