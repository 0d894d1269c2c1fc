// What somebody is told of a field whose crops will be others than now: what comes, what goes, and what has another end or other hectares.
// Barley on 4 ha of frozen rape turns out to have been on 6 ha:
//
//   now    barley 4 ha, rape that has ended on 4 ha and stands on 6
//   then   barley 6 ha, rape that has ended on 6 ha and stands on 4
//   told   the barley with its days and 6 ha, and that 2 more hectares of the rape end

import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import type { CropOfSowing } from '../data/cropsOfSowing.ts'
import { nameOfField } from '../data/fieldName.ts'

interface OnField {
  /** Its rest, which ends last. */
  crop: FieldCrop
  /** When it ends on how many hectares, as " 2026-03-20 4 2026-08-31 6": some may have made way for others. */
  ends: string
}
/** The crops of a field, by what they are and their first day. */
export type Standing = ReadonlyMap<string, OnField>
export function standingOn(land_area_id: string): Standing {
  const crops = FieldCrops.find(ownedWhere({ archived: null, parent_id: null, land_area_id })).fetch()
  const endOf = ({ valid_to }: FieldCrop) => valid_to?.getTime() ?? Infinity
  crops.sort((one, other) => endOf(one) - endOf(other))
  const standing = new Map<string, OnField>()
  for (const crop of crops) {
    const name = `${crop.crop_id} ${dayOf(crop.valid_from)}`
    const { ends = '' } = standing.get(name) ?? {}
    standing.set(name, { crop, ends: `${ends} ${dayOf(crop.valid_to)} ${round(crop.covered_area ?? 0, 2)}` })
  }
  return standing
}

/** `now` is what stands there, and `then` what will. */
interface Changed {
  now?: FieldCrop | undefined
  then?: FieldCrop | undefined
}

/** `sown` is the crop that all this is about: of that one its days and hectares are told. */
export function changesBetween(
  fieldId: string,
  now: Standing,
  then: Standing,
  sown: string | undefined,
): CropOfSowing[] {
  const field = Fields.findOne(owned(fieldId), withoutOutline)
  const place = { fieldId, name: nameOfField(field ?? {}), ends: [] }
  const hectaresOf = ({ covered_area = field?.size ?? 0 }: FieldCrop) => covered_area

  const changed = [...new Set([...now.keys(), ...then.keys()])]
    .filter(name => now.get(name)?.ends !== then.get(name)?.ends)
    .map((name): Changed => ({ now: now.get(name)?.crop, then: then.get(name)?.crop }))
  const isLasting = ({ now, then }: Changed) => !!now && !!then && then.crop_id !== sown
  const whole = changed.filter(each => !isLasting(each))

  const asWhole = (crop: FieldCrop): CropOfSowing => {
    const { valid_from, valid_to, covered_area: hectares, crop_id } = crop
    const was = whole.find(({ now }) => now?.crop_id === crop_id)?.now ?? crop
    return { ...place, crop: was, sown: crop_id, days: { valid_from, valid_to }, ...(hectares && { hectares }) }
  }
  const come = whole.flatMap(({ then }) => then ?? [])
  const gone = whole.flatMap(({ now }) => (now && !come.some(crop => crop.crop_id === now.crop_id) ? now : []))
  const ends = changed.filter(isLasting).flatMap(({ now, then }) => {
    const more = round(hectaresOf(then!) - hectaresOf(now!), 2)
    // only the day on which some of it has made way is another one
    return more || dayOf(now!.valid_to) !== dayOf(then!.valid_to) ? endOf(now!, then!, more) : []
  })

  const [first, ...others] = [...come.map(asWhole), ...gone.map(crop => ({ ...place, crop }))]
  if (first) return [{ ...first, ends }, ...others]
  // nothing comes or goes: each change is told by itself
  return changed.flatMap(({ then }) => (then ? asWhole(then) : []))
}

/** The end that a crop will have; where that is the same, the hectares on which it goes on, or ends. */
function endOf(crop: FieldCrop, { valid_to }: FieldCrop, more: number): CropOfSowing['ends'][number] {
  const part = [{ valid_to: crop.valid_to ?? crop.valid_from, covered_area: Math.abs(more) }]
  return {
    crop,
    valid_to,
    parts: { covered_area: null, ended: more < 0 ? part : [], ended_before: more > 0 ? part : [] },
  }
}
