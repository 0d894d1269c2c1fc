import { userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { VultusApi } from '../data/imagery.ts'

export const mayOrder = (): boolean => ['fields.edit', 'map.edit'].some(userIsInRoleOrIsCompanyAdmin)

/** Has a field watched from above; its pictures come through their publication. `askAmount` gives the kilograms of nitrogen on a hectare that advice is wanted for. */
export async function orderImagery(fieldId: string, askAmount: () => Promise<number | undefined>): Promise<void> {
  // who may not order sees what there is
  if (!mayOrder()) return void (await VultusApi.updateImagery.call(fieldId))
  await VultusApi.subscribeField.call(fieldId)
  await VultusApi.subscribeNdwi.call(fieldId)
  await orderNitrogen(fieldId, askAmount)
}

async function orderNitrogen(fieldId: string, askAmount: () => Promise<number | undefined>): Promise<void> {
  const isDifferent = await VultusApi.fieldCropIsDifferent.call(fieldId)
  const isSupported = await VultusApi.hasFieldSupportedCrop.call(fieldId)
  const isActive = await VultusApi.hasActiveNitrogenSubscription.call(fieldId)
  const last = await VultusApi.getLastNitrogenSubscription.call(fieldId)
  if (!isDifferent && (!isSupported || isActive)) return
  const amount = last && !isDifferent ? last.v.nitrogen : await askAmount()
  // he wants none now, or went on to something else
  if (amount === undefined) return
  if (amount > 0) {
    await VultusApi.subscribeNitrogen.call(fieldId, amount)
    feedback('satellite.adviceOrdered', 5000)
    await VultusApi.updateImagery.call(fieldId)
  } else feedback('packages.ui-map.pages.helpers.fieldDetailModal.feedbacks.nitrogenAmountGreaterThanZero', 5000)
}
