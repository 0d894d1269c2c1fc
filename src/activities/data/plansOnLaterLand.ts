// What was sown may be written down only after its field was divided or joined. The plans for the next year are on the new land by
// then, and make way there for what has all of their land:
//
//   rape on 3 of 10 ha, which are a part of 3 ha since       the plan of that part goes, and the other part keeps its own
//   rape on 3 ha, which were joined with 7 ha since          the plan for 10 ha stays: the rape has 3 ha beside it

import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { ownPart } from '../../fields/data/ownPart.ts'
import { formerOf, laterOf, lineageOf } from '../../fields/data/lineage.ts'
import { fitBeside } from '../../crops/data/sharedField.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import { owned } from '../../platform/data.ts'
import { lastDayBefore } from './daysOfSown.ts'
import { isForYear, isReplaced, type Recorded, type Sowing } from './fateOfCrop.ts'
import type { CropChange, CropEnd } from './sownCrop.ts'

/** Tells how much of a crop's land was sown, where the new land says more of that than the field itself. */
function sownLater(field: Readonly<Field>, hectares: number): (crop: FieldCrop) => number | undefined {
  const lineage = lineageOf([field])
  const parts = lineage.became(field._id).map(({ to }) => to)
  const part = parts.length ? ownPart(hectares, { field, parts, at: parts[0]!.valid_from }) : undefined
  const onPart = part && new Set([part._id, ...laterOf([part._id], lineage)])
  const own = new Set([field._id, ...formerOf([field._id], lineage), ...laterOf([field._id], lineage)])

  return ({ land_area_id = '', covered_area }) => {
    const had = covered_area ?? Fields.findOne(owned(land_area_id), withoutOutline)?.size ?? 0
    const wasJoined = [...formerOf([land_area_id], lineage)].some(id => !own.has(id))
    if (wasJoined && !fitBeside(had / (field.size || Infinity))) return hectares / had
    return onPart?.has(land_area_id) ? 1 : undefined
  }
}

/** The ends of the other crops, with those plans that make way on the new land, and without those that have more of it. */
export function endsOnLaterLand<C extends FieldCrop & Recorded>(
  { days, ends }: CropChange<C>,
  sowing: (Sowing & { hectares: number }) | undefined,
  recorded: readonly C[],
  harvests: readonly Reaping[],
  field: Readonly<Field>,
): CropEnd<C>[] {
  const isOther = (crop: C) => crop.crop_id !== sowing?.crop_id && crop.land_area_id !== field._id
  const plans = recorded.filter(crop => sowing && isOther(crop) && isForYear(crop, sowing))
  if (!sowing || !days || !plans.length) return ends
  const shareOn = sownLater(field, sowing.hectares)
  const judged = plans.flatMap(crop => {
    const share = shareOn(crop)
    return share === undefined ? [] : { crop, isGone: isReplaced(crop, { ...sowing, share }, harvests) }
  })
  return [
    ...ends.filter(({ crop }) => !judged.some(each => each.crop === crop)),
    ...judged.flatMap(({ crop, isGone }) => (isGone ? { crop, valid_to: lastDayBefore(days.valid_from, crop) } : [])),
  ]
}
