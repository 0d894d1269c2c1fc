import { addDays, dayOf } from '../../../core/data/dates.ts'
import { formatDate, formatDatesFromToShort } from '../../../core/data/formatting.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../../fields/data/fieldRecords.ts'
import { fieldQuestions } from '../../../fields/data/fieldQuestions.ts'
import { beginningOf } from '../../../fields/data/passedOnCrops.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { connected, failureText } from '../../../platform/browser.ts'
import { type Failure, t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { $dialog, subsCache } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { ActivitiesApi, type Activity, ActivityFilters } from '../../data/activities.ts'
import { nameOfField } from '../../data/fieldName.ts'
import { broughtBy } from '../../data/harvestedCrop.ts'
import { correctedCrop, leavesField, sowingIn } from '../../data/sownCrop.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

type Sowing = NonNullable<ReturnType<typeof sowingIn>>

const isSame = (one: Sowing | undefined, other: Sowing | undefined) =>
  one?.crop_id === other?.crop_id && dayOf(one?.day) === dayOf(other?.day)

/** What was done on the fields of a sowing, from some days before it until its crop leaves them. */
const worksAround = ({ day, crop_name, fieldIds }: Sowing, daysBefore: number, activityType?: string) =>
  ActivitiesApi.getTimeline.call({
    activityFields: fieldIds,
    activityType,
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
    from: addDays(day, -daysBefore),
    to: leavesField(day, crop_name),
    limit: 1000,
  })

/** Without a signal the device knows the latest works, and of older harvests the day alone. */
async function harvestsAround(
  sowing: Sowing,
): Promise<Pick<Activity, 'from_date' | 'to_date' | 'land_areas' | 'activity_data'>[]> {
  const known = await worksAround(sowing, 180, ActivityType.HARVESTING)
  if (connected()) return known
  const since = addDays(sowing.day, -180)
  const older = await ActivitiesApi.getLatestHarvests.call()
  return [
    ...known,
    ...older
      .filter(({ from_date }) => from_date >= since && from_date <= sowing.day)
      .filter(({ from_date }) => !known.some(work => Number(work.from_date) === Number(from_date)))
      .map(harvest => ({ ...harvest, to_date: harvest.from_date })),
  ]
}

/** The works that have sown the same crop then, as land: large fields are sown in several goes. */
async function landSown(sowing: Sowing) {
  const works = await worksAround(sowing, 60)
  return works
    .filter(({ inputs }) => inputs?.some(input => input.input_id === sowing.crop_id))
    .flatMap(({ _id, land_areas = [] }) => land_areas.map(area => ({ ...area, _id })))
}

/** The fields where others have sown the same crop too: it stays there, whatever this work turns out to have been. */
async function sownByOthers(id: string | undefined, sowing: Sowing) {
  const land = await landSown(sowing)
  return new Set(land.filter(({ _id }) => _id !== id).map(area => area.land_area_id))
}

/**
 * A field's crops from the day on which they were sown, which may have been before its land was divided or joined, and the
 * fields that this was: their harvests may be written down there.
 */
async function asSown(crops: FieldCrop[], field: Readonly<Field> | undefined, sowings: readonly Sowing[]) {
  const toDate = field?.valid_from
  const wentOn = crops.filter(({ valid_from }) => Number(valid_from) === Number(toDate))
  const isBefore = sowings.every(({ day }) => dayOf(toDate) < dayOf(day))
  if (!field || !toDate || !wentOn.length || !isBefore) return { crops, former: [] }
  const land = await fieldQuestions.getFormerLand.call([field._id])
  const former = land.map(({ _id }) => _id).reverse()
  const range = { fromDate: addDays(toDate, -366), toDate }
  const before = await Promise.all(
    former.map(fieldId => FieldCropsApi.getFieldCropsByDateAndField.call({ fieldId, ...range })),
  )
  const sown = (crop: FieldCrop) => {
    const { valid_from, show_first_year_in_report } = beginningOf(crop, before.flat())
    return { ...crop, valid_from, show_first_year_in_report, since: toDate }
  }
  return { crops: crops.map(crop => (wentOn.includes(crop) ? sown(crop) : crop)), former }
}

/** Asks whether crops are to be recorded, and tells when that is done. */
type Offer = (done?: () => void) => void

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
  const ofBoth = [...new Set([...(before?.fieldIds ?? []), ...(after?.fieldIds ?? [])])]
  const on = (id: string, sowing: Sowing | undefined) => (sowing?.fieldIds.includes(id) ? sowing : undefined)
  const fieldIds = ofBoth.filter(id => !isSame(on(id, before), on(id, after)))
  if (!fieldIds.length) return undefined

  return async () => {
    const sowings = [before, after].filter(sowing => !!sowing)
    const range = {
      // with the crop that has ended for it
      fromDate: addDays(new Date(Math.min(...sowings.map(({ day }) => +day))), -1),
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
    const fieldOf = (id: string) => fields.find(({ _id }) => _id === id)
    const grown = await Promise.all(fieldIds.map((id, i) => asSown(recorded[i]!, fieldOf(id), sowings)))
    const land = [...fieldIds, ...grown.flatMap(({ former }) => former)]
    const [sown, harvests] = after
      ? await Promise.all([landSown(after), harvestsAround({ ...after, fieldIds: land })])
      : [[], []]
    const shareOf = (id: string, areas: Activity['land_areas'] = []) => {
      const hectares = areas.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)
      return hectares / (fieldOf(id)?.size || Infinity) || undefined
    }
    const changes = fieldIds.flatMap((fieldId, i) => {
      const former = kept.has(fieldId) ? undefined : on(fieldId, before)
      const own = on(fieldId, after)
      const { crops, former: landBefore } = grown[i]!
      const isThere = ({ land_area_id: id }: { land_area_id: string }) => id === fieldId || landBefore.includes(id)
      const change = correctedCrop(
        former,
        own && {
          ...own,
          share: shareOf(
            fieldId,
            sown.filter(area => area.land_area_id === fieldId),
          ),
        },
        crops,
        harvests.flatMap(work => {
          const areas = work.land_areas?.filter(isThere)
          return areas?.length ? { ...work, ...broughtBy(work), share: shareOf(fieldId, areas) } : []
        }),
      )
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
    const linesOf = (change: (typeof changes)[number]) => [
      lineOf(change),
      ...change.ends.map(({ crop: { crop_name: crop }, valid_to }) =>
        t('activities.sown.ended', { crop, day: formatDate(valid_to) }),
      ),
    ]
    const lines = [...new Set(changes.flatMap(linesOf))].map(line => {
      const named = changes.filter(change => linesOf(change).includes(line)).map(({ fieldId }) => names.get(fieldId))
      return isCorrected ? `${named.join(', ')}: ${line}` : `${line}: ${named.join(', ')}`
    })
    const record = (change: (typeof changes)[number]) => {
      const ended = change.ends.map(({ crop: { _id, valid_to: before }, valid_to }) =>
        FieldCropsApi.createOrUpdateFieldsCrop.call({ _id, valid_to, before: { valid_to: before } }),
      )
      return Promise.all([...ended, recordOwn(change)])
    }
    async function recordOwn({ fieldId, crop, days }: (typeof changes)[number]) {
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

/** To be asked once a record is gone: what was never sown doesn't grow there. */
export async function askAboutCropOf(gone: Activity): Promise<void> {
  const ask = await offerOfCrop(undefined, gone)?.()
  ask?.()
}
