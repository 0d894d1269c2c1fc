import { CropColors } from '../../core/data/cropColours.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'

/** What the farm sows, as far as the page knows it, the most frequent first. */
export function usualCrops(): { id: string; name: string; colour: string }[] {
  const sown = new Map<string, { id: string; name: string; count: number }>()
  for (const { crop_id: id, crop_name: name } of FieldCrops.find({ parent_id: null, archived: null }).frozen())
    if (name) sown.set(id, { id, name, count: (sown.get(id)?.count ?? 0) + 1 })
  return [...sown.values()]
    .sort((one, other) => other.count - one.count)
    .map(({ id, name }) => ({ id, name, colour: `#${CropColors.getFieldColorByCropId(id).fillColor}` }))
}
