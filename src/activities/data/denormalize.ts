import { CustomObjects } from '../../definitions/data/customObjects.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { currentCaller, owned, ownedWhere } from '../../platform/data.ts'
import { organismsOf, purposesOf } from '../../reports/data/protections.ts'
import type { ActivityDraft } from './activityRecords.ts'
import { purposeOf } from './approvedUse.ts'
import { hasPurpose } from './lacking.ts'

const entry = (id: string) => ownedWhere({ _id: id }, true)
const nameOf = {
  crop: (id: string) => EagriCrops.findOne(entry(id), { fields: { 'lpi:NAZEV': 1 } })?.['lpi:NAZEV'],
  fertilizer: (id: string) => EagriFertilizersNitro.findOne(entry(id), { fields: { NAZ: 1 } })?.NAZ,
  protection: (id: string) => EagriPlantsProtections.findOne(entry(id), { fields: { OJP: 1 } })?.OJP,
}
const objectName = (id: string) => CustomObjects.findOne(owned(id), { fields: { name: 1 } })?.name
const isRegistered = (type: string): type is keyof typeof nameOf => Object.hasOwn(nameOf, type)

/**
 * Puts the registers' names beside their ids, whatever names a form has sent, and returns the record. A product that has
 * left its register keeps the name it was written down with.
 */
export function denormalize<A extends ActivityDraft>(activity: A): A {
  // a browser has only a few entries of the registers; the names it shows come from there all the same
  if (currentCaller().isSimulation) return activity
  for (const input of activity.inputs ?? []) {
    const { input_type, input_id, protection } = input
    if (!isRegistered(input_type) || !input_id) continue
    input.input_name = nameOf[input_type](input_id) ?? input.input_name
    const isPurposeKnown = protection?.reason && hasPurpose(input)
    const product = input_type === 'protection' && !isPurposeKnown && EagriPlantsProtections.findOne(entry(input_id))
    if (!product) continue
    // without a signal the form could not ask for it
    if (!protection?.reason) input.protection = { ...protection, ...purposeOf(product, protection?.targetOrganism) }
    else {
      // only the register tells whether a comma stands between two organisms or within the name of one
      const [only, ...others] = purposesOf(input, organismsOf(product))
      if (!others.length) input.protection = { ...protection, targetOrganism: only }
    }
  }
  for (const object of activity.custom_objects ?? [])
    object.name = (object.custom_object_id && objectName(object.custom_object_id)) || object.name
  const { activity_data: data } = activity
  if (activity.activity_type === ActivityType.MOVINGTOFIELD && data?.fertilizer_id)
    data.fertilizer_name = nameOf.fertilizer(data.fertilizer_id) ?? data.fertilizer_name
  return activity
}
