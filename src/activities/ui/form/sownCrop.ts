import { formatDatesFromToShort } from '../../../core/data/formatting.ts'
import { FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { failureText } from '../../../platform/browser.ts'
import { t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { $dialog } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { nameOfField } from '../../data/fieldName.ts'
import { daysOfSown, leavesField } from '../../data/sownCrop.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

/** What a new work has sown, as far as one crop was sown and is not merely planned. */
function sowingIn({ _id, done, from_date: day, inputs = [], land_areas = [] }: WorkingCopy) {
  const [seed, ...others] = inputs.filter(({ input_type, input_id }) => input_type === 'crop' && input_id)
  const fieldIds = [...new Set(land_areas.flatMap(({ land_area_id }) => land_area_id || []))]
  if (_id || !done || !day || !seed?.input_id || others.length || !fieldIds.length) return undefined
  const { varieties = [] } = seed.seed ?? {}
  return { day, crop_id: seed.input_id, crop_name: seed.input_name ?? '', varieties, fieldIds }
}

/**
 * To be asked before the work is saved; then offers to record what it has sown on the fields that don't have it yet.
 * Undefined where nothing was sown.
 */
export function offerOfCrop(work: WorkingCopy): (() => Promise<void>) | undefined {
  const sowing = EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin) ? sowingIn(work) : undefined
  if (!sowing) return undefined
  const names = new Map(sowing.fieldIds.map(id => [id, nameOfField(Fields.findOne(id) ?? {})]))
  return async () => {
    const { day, crop_id, crop_name, varieties, fieldIds } = sowing
    const range = { fromDate: day, toDate: leavesField(day, crop_name) }
    const recorded = await Promise.all(
      fieldIds.map(fieldId => FieldCropsApi.getFieldCropsByDateAndField.call({ fieldId, ...range })),
    )
    const crops = fieldIds.flatMap((fieldId, i) => {
      const days = daysOfSown(sowing, recorded[i]!)
      return days ? [{ ...FieldCrops.createNew(fieldId), crop_id, varieties, ...days }] : []
    })
    if (!crops.length) return

    const daysOf = ({ valid_from, valid_to }: (typeof crops)[number]) => formatDatesFromToShort(valid_from, valid_to)
    const lines = [...new Set(crops.map(daysOf))].map(days => {
      const fields = crops.filter(crop => daysOf(crop) === days).map(crop => names.get(crop.land_area_id!))
      return `${days}: ${fields.join(', ')}`
    })
    $dialog.ConfirmationDialog({
      props: {
        title: t('activities.sown.title', { crop: crop_name }),
        message: lines.join('\n'),
        buttonCancelText: t('activities.sown.notNow'),
        buttonConfirmationText: t('activities.sown.record'),
        buttonConfirmationPropText: false,
        async confirmCallback() {
          try {
            for (const crop of crops) await FieldCropsApi.createOrUpdateFieldsCrop.call({ ...crop, alone: true })
          } catch (failure) {
            feedback(failureText(failure), 5000)
            throw failure
          }
          feedback('activities.sown.recorded')
        },
      },
    })
  }
}
