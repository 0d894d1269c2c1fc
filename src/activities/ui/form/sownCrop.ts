import { dayOf } from '../../../core/data/dates.ts'
import { formatDate, formatDatesFromToShort, formatHectares } from '../../../core/data/formatting.ts'
import { FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { sumOfHectares } from '../../../fields/data/endedParts.ts'
import { EDIT_CROPS } from '../../../fields/data/permissions.ts'
import { connected, failureText, stillRevocable } from '../../../platform/browser.ts'
import { type Failure, t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { $dialog, subsCache } from '../../../shell/offers.ts'
import { feedback } from '../../../widgets/offers.ts'
import { ActivitiesApi, type Activity } from '../../data/activities.ts'
import type { CropOfSowing, SowingOfWork } from '../../data/cropsOfSowing.ts'
import { recordingOf, sowingOf } from '../../data/recordedCrops.ts'
import { sowingIn } from '../../data/sowingIn.ts'
import { answers } from '../../store/sownCrops.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

/** Asks whether crops are to be recorded, and tells when that is done; ends with the answer, if only "not now". */
type Offer = (done?: () => void) => Promise<void>

/** A work as it is by now, if there still is one, and as it was `stored`. */
export type Written = readonly [work: WorkingCopy | undefined, stored?: Partial<Activity>]
type Sowing = NonNullable<ReturnType<typeof sowingIn>>

export const isDone = (work: WorkingCopy): boolean => !!work.done && !work.is_not_confirmed
const namesOf = ({ crop_name, crops }: Pick<Sowing, 'crop_name' | 'crops'>) =>
  [crop_name, ...crops.map(each => each.crop_name)].join(' + ')

/** What is to be recorded, with the sowing that it is of; `all` are those that are asked about at the same time. */
async function changesOf(asked: SowingOfWork, _: number, all: readonly SowingOfWork[]) {
  const changes = await ActivitiesApi.getCropsOfSowing.call({ ...asked, alone: all.length === 1 })
  return changes.map(change => ({ ...change, sowing: sowingOf(change, asked.after), asked }))
}
type Change = Awaited<ReturnType<typeof changesOf>>[number]

/** Nobody else is to be asked about these either. */
async function leave(ids: string[]): Promise<void> {
  if (ids.length) await ActivitiesApi.leaveCropsOfSowings.call(ids)
}

/**
 * To be asked before the works are saved; then finds the offer to record what they have sown on the fields that don't have it
 * yet. Of one that is `stored` it is to put right the crops that it has founded, where another field, day or crop is told, or
 * where there is no such work any more. Undefined where nothing is to be done.
 */
export function offerOfCrops(works: readonly Written[]): (() => Promise<Offer | undefined>) | undefined {
  const asked = works.flatMap(([work, stored]) => {
    const [before, after] = [stored && sowingIn(stored), work && sowingIn(work)]
    // a sowing that stands all the same keeps its crop like any other
    return (before || after) && (!work || isDone(work)) ? { _id: work && (stored ?? work)._id, before, after } : []
  })
  const ids = works.flatMap(([work, stored]) => (stored ?? work)?._id ?? [])
  return offerOfSowings(asked, ids)
}

/**
 * The same for sowings that others have written down or taken back; `ids` are those of all the works that it is asked about.
 * While the question is open they may be changed once more: it then has to be asked anew, whatever was answered.
 */
export function offerOfSowings(
  asked: readonly SowingOfWork[],
  ids: string[],
  isStillAsked: () => Promise<boolean> = () => Promise.resolve(true),
): (() => Promise<Offer | undefined>) | undefined {
  if (!EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin) || !asked.length) return undefined

  return async () => {
    const told = (await Promise.all(asked.map(changesOf))).flat()
    // a field that takes several days to sow gets its crop once
    const isSame = (one: Change, other: Change) =>
      !one.crop && !other.crop && one.fieldId === other.fieldId && one.sown === other.sown
    const found = told.filter((change, i) => !told.slice(0, i).some(former => isSame(former, change)))
    const removed = new Set(found.flatMap(({ crop, days }) => (days ? [] : crop?._id)))
    const changes = found.map(change => ({ ...change, ends: change.ends.filter(({ crop }) => !removed.has(crop._id)) }))
    if (!changes.length) return undefined

    const cropsSown = [...new Set(changes.flatMap(({ sowing }) => (sowing ? namesOf(sowing) : [])))]
    const isCorrected = changes.some(({ crop }) => crop)
    const lineOf = ({ crop, days, hectares, sowing }: Change) => {
      if (!days) return t('activities.sown.removed', { crop: crop?.crop_name })
      const { valid_from, valid_to } = days
      const span = valid_to
        ? formatDatesFromToShort(valid_from, valid_to)
        : t('activities.sown.since', { day: formatDate(valid_from) })
      const place = hectares ? `${span}, ${formatHectares(hectares)}\u00a0ha` : span
      return isCorrected || cropsSown.length > 1 ? `${sowing ? namesOf(sowing) : crop?.crop_name} ${place}` : place
    }
    const endOf = ({
      crop: { crop_name: crop, valid_from, ...was },
      valid_to,
      parts,
    }: CropOfSowing['ends'][number]) => {
      if (dayOf(valid_to) === dayOf(was.valid_to)) {
        const makingWay = sumOfHectares(parts?.ended) - sumOfHectares(parts?.ended_before)
        const hectares = formatHectares(Math.abs(makingWay))
        if (makingWay > 0) return t('activities.sown.endedOnPart', { crop, hectares })
        return makingWay < 0 ? t('activities.sown.goesOnOnPart', { crop, hectares }) : []
      }
      if (!valid_to) return t('activities.sown.goesOn', { crop })
      if (valid_to < valid_from) return t('activities.sown.removed', { crop })
      return t('activities.sown.ended', { crop, day: formatDate(valid_to) })
    }
    const linesOf = (change: Change) => [lineOf(change), ...change.ends.flatMap(endOf)]
    const lines = [...new Set(changes.flatMap(linesOf))].map(line => {
      const named = new Set(changes.filter(change => linesOf(change).includes(line)).map(({ name }) => name))
      return isCorrected ? `${[...named].join(', ')}: ${line}` : `${line}: ${[...named].join(', ')}`
    })
    async function record({ asked, ...change }: Change) {
      const recording = recordingOf(change, asked)
      return recording && FieldCropsApi.recordForSowing.call(recording)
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
    /** Others have changed the crops since, so that something else is to be asked: the next question takes the place of this one. */
    async function askAnew(failure: Failure, done?: () => void) {
      if (failure.error !== 'common.changedMeanwhile' || !left.some(({ takenBack }) => takenBack)) throw failure
      const ask = await offerOfSowings(asked, ids, isStillAsked)?.()
      void ask?.(done)
    }
    const props = {
      title: isCorrected ? t('activities.sown.correct') : t('activities.sown.title', { crop: cropsSown.join(', ') }),
      message: lines.join('\n'),
      buttonCancelText: isCorrected ? t('activities.sown.leave') : t('activities.sown.notNow'),
      buttonConfirmationText: isCorrected ? t('activities.sown.doCorrect') : t('activities.sown.record'),
      buttonConfirmationPropText: false,
      // whoever wants none answers for all the farm
      persistent: true,
    }
    const answered = async (say: () => unknown) => {
      const begin = stillRevocable()
      if (await isStillAsked()) await begin(say)
      else feedback(connected() ? 'activities.sown.changed' : 'activities.sown.noSignal', 6000)
    }
    return done =>
      new Promise(closed => {
        let isWanted = false
        $dialog.ConfirmationDialog({
          on: {
            'on-confirm': () => (isWanted = true),
            'close-dialog'() {
              const left = isWanted ? undefined : answered(() => leave(ids)).catch(console.error)
              void Promise.resolve(left).then(() => answers.value++)
              closed()
            },
          },
          props: {
            ...props,
            confirmCallback: () => answered(() => recordAll().then(done, (failure: Failure) => askAnew(failure, done))),
          },
        })
      })
  }
}

export const offerOfCrop = (...written: Written) => offerOfCrops([written])
