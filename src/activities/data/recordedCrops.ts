// What is saved and deleted once somebody has agreed to what the crops need because of a sowing.
import { FieldCrops, type RecordedCrop, type SentCrop } from '../../fields/data/fieldCrops.ts'
import type { AskedSowing, CropOfSowing } from './cropsOfSowing.ts'
import { nameOfSowing, type SowingInWork } from './sowingIn.ts'
import { endedCrop, isIntercrop } from './sownCrop.ts'

type Sowing = NonNullable<AskedSowing['after']> & { varieties?: SowingInWork['varieties'] }
type Recorded = Omit<CropOfSowing, 'sowing' | 'anew'> & { sowing?: Sowing | undefined }
type Names = SentCrop['for_sowing']
/** Names a sowing for what is recorded of it: as it is now, and as it was where it is put right. */
export const namesFor = ({ before, after }: AskedSowing): Names =>
  after && [after, ...(before ? [before] : [])].map(nameOfSowing)

/** The sowing that a change is of: clover may have been sown under the crop by the same work. */
export function sowingOf<S extends Sowing>(
  { sowing, sown }: CropOfSowing,
  after: S | undefined,
): S | SowingInWork | undefined {
  const sowings = [after, after?.under && { ...after, ...after.under }]
  return sowing ?? sowings.find(each => each && each.crop_id === sown)
}

function ownOf(change: Recorded, for_sowing: Names): RecordedCrop {
  const { fieldId, crop, days, hectares, ended, ended_before, part, sowing } = change
  if (!days) return { remove: { _id: crop?._id, crop_id: crop?.crop_id, for_sowing } }
  const { crop_id, crop_name, varieties, crops = [] } = sowing ?? {}
  const sown = {
    ...(crop ? { _id: crop._id } : FieldCrops.createNew(fieldId)),
    ...(sowing &&
      crop?.crop_id !== crop_id && {
        crop_id,
        crop_name,
        varieties,
        fertilizer: isIntercrop(sowing),
        ...((crops.length || crop?.mixture) && { mixture: !!crops.length, crops }),
      }),
  }
  const { valid_from, valid_to = null } = days
  const place = hectares === undefined ? {} : { covered_area: hectares, ended, ended_before }
  return { save: { ...sown, ...place, valid_from, valid_to, alone: true, part, for_sowing } }
}

/** In the order in which they are to be called. */
export function recordingsOf(change: Recorded, for_sowing: Names): RecordedCrop[] {
  const own = ownOf(change, for_sowing)
  const ended = change.ends.map((end): RecordedCrop => {
    const { _id, crop_id, valid_from } = end.crop
    const isGone = !!end.valid_to && end.valid_to < valid_from
    return isGone ? { remove: { _id, crop_id, for_sowing } } : { save: { ...endedCrop(end), for_sowing } }
  })
  // what goes on with the parts of a divided field has only the hectares that are free there
  const isFirst = !change.days && change.ends.some(({ crop, parts }) => parts && crop.passed_on)
  return isFirst ? [own, ...ended] : [...ended, own]
}

/** What a sowing that is put right, or taken back, needs once the crops are as they were before it. */
export function anewOf(sowing: string, changes: readonly CropOfSowing[], after: Sowing | undefined) {
  const for_sowing = namesFor({ after }) ?? []
  const recorded = changes.flatMap(change => recordingsOf({ ...change, sowing: sowingOf(change, after) }, undefined))
  return { sowing, for_sowing, changes: recorded }
}
