// What is saved and deleted once somebody has agreed to what the crops need because of a sowing.
import { FieldCrops, type RecordedCrop } from '../../fields/data/fieldCrops.ts'
import type { AskedSowing, CropOfSowing } from './cropsOfSowing.ts'
import { nameOfSowing, type SowingInWork } from './sowingIn.ts'
import { endedCrop, isIntercrop } from './sownCrop.ts'

type Sowing = NonNullable<AskedSowing['after']> & { varieties?: SowingInWork['varieties'] }
type Recorded = Omit<CropOfSowing, 'sowing' | 'anew'> & { sowing?: Sowing | undefined }
/** The sowing that a change is of: clover may have been sown under the crop by the same work. */
export function sowingOf<S extends Sowing>(
  { sowing, sown }: CropOfSowing,
  after: S | undefined,
): S | SowingInWork | undefined {
  const sowings = [after, after?.under && { ...after, ...after.under }]
  return sowing ?? sowings.find(each => each && each.crop_id === sown)
}

function ownOf(change: Recorded): RecordedCrop {
  const { fieldId, crop, days, hectares, ended, ended_before, part, sowing } = change
  if (!days) return { remove: { _id: crop?._id, crop_id: crop?.crop_id } }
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
  return { save: { ...sown, ...place, valid_from, valid_to, alone: true, part } }
}

/** In the order in which they are to be recorded. */
function recordingsOf(change: Recorded): RecordedCrop[] {
  const own = ownOf(change)
  const ended = change.ends.map((end): RecordedCrop => {
    const { _id, crop_id, valid_from } = end.crop
    const isGone = !!end.valid_to && end.valid_to < valid_from
    return isGone ? { remove: { _id, crop_id } } : { save: endedCrop(end) }
  })
  // what goes on with the parts of a divided field has only the hectares that are free there
  const isFirst = !change.days && change.ends.some(({ crop, parts }) => parts && crop.passed_on)
  return isFirst ? [own, ...ended] : [...ended, own]
}

/** All that a change has recorded; nothing where it only tells what comes of another one. */
export function recordingOf(change: CropOfSowing, { before, after }: AskedSowing) {
  const { takenBack: taken_back, anew } = change
  if (taken_back && !anew) return undefined
  const changes = (anew ?? [change]).flatMap(each => recordingsOf({ ...each, sowing: sowingOf(each, after) }))
  // what is recorded anew has nothing to do with how the sowing was told before
  const names = after && [after, ...(before && !taken_back ? [before] : [])].map(nameOfSowing)
  return { for_sowing: names ?? [], taken_back, changes }
}
