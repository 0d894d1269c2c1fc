import { addDays, dayOf } from '../../../core/data/dates.ts'
import { formatDatesFromToShort } from '../../../core/data/formatting.ts'
import { FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { fieldQuestions } from '../../../fields/data/fieldQuestions.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { failureText } from '../../../platform/browser.ts'
import { type Failure, t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { $dialog, subsCache } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { ActivitiesApi, type Activity, ActivityFilters } from '../../data/activities.ts'
import { nameOfField } from '../../data/fieldName.ts'
import { correctedCrop, leavesField, sowingIn } from '../../data/sownCrop.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

type Sowing = NonNullable<ReturnType<typeof sowingIn>>

const isSame = (one: Sowing | undefined, other: Sowing | undefined) =>
  one?.crop_id === other?.crop_id && dayOf(one?.day) === dayOf(other?.day)

/** The fields where others have sown the same crop too: it stays there, whatever this work turns out to have been. */
async function sownByOthers(id: string | undefined, { day, crop_id, crop_name, fieldIds }: Sowing) {
  const sowings = await ActivitiesApi.getTimeline.call({
    activityFields: fieldIds,
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
    from: addDays(day, -60),
    to: leavesField(day, crop_name),
    limit: 1000,
  })
  return new Set(
    sowings
      .filter(({ _id, inputs }) => _id !== id && inputs?.some(input => input.input_id === crop_id))
      .flatMap(({ land_areas }) => land_areas?.map(area => area.land_area_id) ?? []),
  )
}

/** Asks whether crops are to be recorded, and tells when that is done. */
type Offer = (done?: () => void) => void

/**
 * To be asked before the work is saved; then finds the offer to record what it has sown on the fields that don't have it yet.
 * Of a work that is `stored` it is to put right the crops that it has founded, where another field, day or crop is told.
 * Undefined where nothing is to be done.
 */
export function offerOfCrop(
  work: WorkingCopy,
  stored?: Partial<Activity>,
): (() => Promise<Offer | undefined>) | undefined {
  if (!EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin) || !work.done || work.is_not_confirmed) return undefined
  const [before, after] = [stored && sowingIn(stored), sowingIn(work)]
  const ofBoth = [...new Set([...(before?.fieldIds ?? []), ...(after?.fieldIds ?? [])])]
  const on = (id: string, sowing: Sowing | undefined) => (sowing?.fieldIds.includes(id) ? sowing : undefined)
  const fieldIds = ofBoth.filter(id => !isSame(on(id, before), on(id, after)))
  if (!fieldIds.length) return undefined

  return async () => {
    const sowings = [before, after].filter(sowing => !!sowing)
    const range = {
      fromDate: new Date(Math.min(...sowings.map(({ day }) => +day))),
      toDate: new Date(Math.max(...sowings.map(({ day, crop_name }) => +leavesField(day, crop_name)))),
    }
    const seen = Fields.find({ _id: { $in: fieldIds } }).frozen()
    const [fields, kept, recorded] = await Promise.all([
      // the page may no longer hold the one that the work was taken from
      seen.length === fieldIds.length ? seen : fieldQuestions.getByIds.call(fieldIds, range.fromDate),
      before ? sownByOthers(stored?._id, before) : new Set<string>(),
      Promise.all(fieldIds.map(fieldId => FieldCropsApi.getFieldCropsByDateAndField.call({ fieldId, ...range }))),
    ])
    const names = new Map(fields.map(field => [field._id, nameOfField(field)]))
    const changes = fieldIds.flatMap((fieldId, i) => {
      const former = kept.has(fieldId) ? undefined : on(fieldId, before)
      const change = correctedCrop(former, on(fieldId, after), recorded[i]!)
      // a group's crop is no matter of one of its fields
      const isOwn = !change?.crop || (change.crop.land_area_id === fieldId && !change.crop.parent_id)
      return change && isOwn ? [{ ...change, fieldId }] : []
    })
    if (!changes.length) return undefined

    const cropsSown = after && [after, ...after.crops].map(({ crop_name }) => crop_name).join(' + ')
    const isCorrected = changes.some(({ crop }) => crop)
    const lineOf = ({ crop, days }: (typeof changes)[number]) => {
      if (!days) return t('activities.sown.removed', { crop: crop?.crop_name })
      const span = formatDatesFromToShort(days.valid_from, days.valid_to)
      return isCorrected ? `${cropsSown} ${span}` : span
    }
    const lines = [...new Set(changes.map(lineOf))].map(line => {
      const named = changes.filter(change => lineOf(change) === line).map(({ fieldId }) => names.get(fieldId))
      return isCorrected ? `${named.join(', ')}: ${line}` : `${line}: ${named.join(', ')}`
    })
    async function record({ fieldId, crop, days }: (typeof changes)[number]) {
      if (!days || !after) return FieldCropsApi.removeFieldsCrop.call({ _id: crop?._id })
      const { crop_id, varieties, crops } = after
      const isOther = crop?.crop_id !== crop_id
      const sown = {
        ...(crop ? { _id: crop._id } : FieldCrops.createNew(fieldId)),
        ...(isOther && {
          crop_id,
          varieties,
          ...((crops.length || crop?.mixture) && { mixture: !!crops.length, crops }),
        }),
      }
      return FieldCropsApi.createOrUpdateFieldsCrop.call({ ...sown, ...days, alone: true })
    }
    let left = changes
    return done =>
      $dialog.ConfirmationDialog({
        props: {
          title: isCorrected ? t('activities.sown.correct') : t('activities.sown.title', { crop: cropsSown }),
          message: lines.join('\n'),
          buttonCancelText: isCorrected ? t('activities.sown.leave') : t('activities.sown.notNow'),
          buttonConfirmationText: isCorrected ? t('activities.sown.doCorrect') : t('activities.sown.record'),
          buttonConfirmationPropText: false,
          async confirmCallback() {
            // all set out at once: without a signal each of them is on the device before the page could end
            const ended = await Promise.allSettled(left.map(record))
            const refused = ended.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined
            // whoever tries once more goes on with what has failed
            left = left.filter((_, i) => ended[i]!.status === 'rejected')
            if (refused) {
              const failure = refused.reason as Failure
              if (failure.error !== 'link.cancelled') feedback(failureText(failure), 5000)
              throw failure
            }
            // the device remembers what the page has seen, and the next work there may come without a signal
            subsCache.subscribe(FieldCropsApi.PUB.FIELDS_ALL_LIST.name, [
              ...new Set(changes.map(({ fieldId }) => fieldId)),
            ])
            feedback(isCorrected ? 'activities.sown.corrected' : 'activities.sown.recorded')
            done?.()
          },
        },
      })
  }
}
