import { formatDate, formatDatesFromToShort, formatHectares } from '../../../core/data/formatting.ts'
import { FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { failureText } from '../../../platform/browser.ts'
import { type Failure, t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { $dialog, subsCache } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { ActivitiesApi, type Activity } from '../../data/activities.ts'
import type { CropOfSowing } from '../../data/cropsOfSowing.ts'
import { isIntercrop, sowingIn } from '../../data/sownCrop.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

/** Asks whether crops are to be recorded, and tells when that is done; ends with the answer, if only "not now". */
type Offer = (done?: () => void) => Promise<void>

/**
 * To be asked before the work is saved; then finds the offer to record what it has sown on the fields that don't have it yet.
 * Of a work that is `stored` it is to put right the crops that it has founded, where another field, day or crop is told, or
 * where there is no such work any more.
 * Undefined where nothing is to be done.
 */
export function offerOfCrop(
  work: WorkingCopy | undefined,
  stored?: Partial<Activity>,
): (() => Promise<Offer | undefined>) | undefined {
  const isDone = !work || (work.done && !work.is_not_confirmed)
  if (!EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin) || !isDone) return undefined
  const [before, after] = [stored && sowingIn(stored), work && sowingIn(work)]
  if (!before && !after) return undefined

  return async () => {
    const changes = await ActivitiesApi.getCropsOfSowing.call({ _id: stored?._id, before, after })
    if (!changes.length) return undefined

    const cropsSown = after && [after, ...after.crops].map(({ crop_name }) => crop_name).join(' + ')
    const isCorrected = changes.some(({ crop }) => crop)
    const lineOf = ({ crop, days, hectares }: CropOfSowing) => {
      if (!days) return t('activities.sown.removed', { crop: crop?.crop_name })
      const { valid_from, valid_to } = days
      const span = valid_to
        ? formatDatesFromToShort(valid_from, valid_to)
        : t('activities.sown.since', { day: formatDate(valid_from) })
      const place = hectares ? `${span}, ${formatHectares(hectares)}\u00a0ha` : span
      return isCorrected ? `${cropsSown} ${place}` : place
    }
    const endOf = ({ crop: { crop_name: crop, valid_from }, valid_to }: CropOfSowing['ends'][number]) => {
      if (!valid_to) return t('activities.sown.goesOn', { crop })
      if (valid_to < valid_from) return t('activities.sown.removed', { crop })
      return t('activities.sown.ended', { crop, day: formatDate(valid_to) })
    }
    const linesOf = (change: CropOfSowing) => [lineOf(change), ...change.ends.map(endOf)]
    const lines = [...new Set(changes.flatMap(linesOf))].map(line => {
      const named = changes.filter(change => linesOf(change).includes(line)).map(({ name }) => name)
      return isCorrected ? `${named.join(', ')}: ${line}` : `${line}: ${named.join(', ')}`
    })
    const record = (change: CropOfSowing) => {
      const ended = change.ends.map(({ crop: { _id, valid_from, valid_to: before }, valid_to = null }) =>
        valid_to && valid_to < valid_from
          ? FieldCropsApi.removeFieldsCrop.call({ _id })
          : FieldCropsApi.createOrUpdateFieldsCrop.call({ _id, valid_to, before: { valid_to: before } }),
      )
      return Promise.all([...ended, recordOwn(change)])
    }
    async function recordOwn({ fieldId, crop, days, hectares }: CropOfSowing) {
      if (!days || !after) return FieldCropsApi.removeFieldsCrop.call({ _id: crop?._id })
      const { crop_id, crop_name, varieties, crops } = after
      const isOther = crop?.crop_id !== crop_id
      const sown = {
        ...(crop ? { _id: crop._id } : FieldCrops.createNew(fieldId)),
        ...(isOther && {
          crop_id,
          crop_name,
          varieties,
          fertilizer: isIntercrop(after),
          ...((crops.length || crop?.mixture) && { mixture: !!crops.length, crops }),
        }),
      }
      const { valid_from, valid_to = null } = days
      const place = hectares === undefined ? {} : { covered_area: hectares }
      return FieldCropsApi.createOrUpdateFieldsCrop.call({ ...sown, ...place, valid_from, valid_to, alone: true })
    }
    let left = changes
    async function recordAll() {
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
      subsCache.subscribe(FieldCropsApi.PUB.FIELDS_ALL_LIST.name, [...new Set(changes.map(({ fieldId }) => fieldId))])
      feedback(isCorrected ? 'activities.sown.corrected' : 'activities.sown.recorded')
    }
    const props = {
      title: isCorrected ? t('activities.sown.correct') : t('activities.sown.title', { crop: cropsSown }),
      message: lines.join('\n'),
      buttonCancelText: isCorrected ? t('activities.sown.leave') : t('activities.sown.notNow'),
      buttonConfirmationText: isCorrected ? t('activities.sown.doCorrect') : t('activities.sown.record'),
      buttonConfirmationPropText: false,
    }
    return done =>
      new Promise(closed =>
        $dialog.ConfirmationDialog({
          on: { 'close-dialog': closed },
          props: { ...props, confirmCallback: () => recordAll().then(done) },
        }),
      )
  }
}

/** To be asked once a record is gone, or has come back: what was never sown doesn't grow there. */
export async function askAboutCropOf(work: Activity, isGone: boolean): Promise<void> {
  const ask = await (isGone ? offerOfCrop(undefined, work) : offerOfCrop(work))?.()
  await ask?.()
}
