/*
 * Random steps that sow, correct, withdraw and divide works through ActivitiesApi and
 * FieldCropsApi calls. A sowing step picks a crop and a field, submits the work, and lets
 * recordCrops write down the crops that follow from it; a later change passes the previous sowing
 * as before. The harvest step compares the hectares of each field before and after two people
 * divide the same record. A step that finds no field or harvest, or whose day is still to come,
 * returns undefined and submits nothing; otherwise it returns a line telling what was done.
 */
import * as fc from 'fast-check'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import type { Failure } from '../../platform/data.ts'
import { type Life, step } from '../../platform/testing.ts'
import { Activities, ActivitiesApi, type Activity, type ActivityDraft } from '../data/activities.ts'
import type { SowingOfWork } from '../data/cropsOfSowing.ts'
import type { Divided } from '../data/dividedWork.ts'
import { recordingOf } from '../data/recordedCrops.ts'
import { sowingIn } from '../data/sowingIn.ts'

const HOUR = 3_600_000
/** Wheat, barley and rape. */
const WINTER_CROPS = ['105', '97', '260']
/**
 * Each season needs at least two crops, because a correction looks for another one of the same
 * season and asserts that it exists.
 */
const SPRING_CROPS = ['96', '433']
const CROPS = [...WINTER_CROPS, ...SPRING_CROPS]
/**
 * The name is read from the code list, so an id that EagriCrops doesn't have throws here.
 */
const seedOf = (input_id: string) => {
  const input_name = EagriCrops.findOne(input_id)!['lpi:NAZEV']
  return { input_type: 'crop', input_id, input_name, store_item_id: '-1', dose: 180, dose_unit: 'kg/ha' }
}
/**
 * A number rather than an index: life.pick turns it into an item of whatever list exists when the
 * step runs.
 */
const chosen = fc.nat(50)

/**
 * Validity includes its first day and excludes its last: a field with valid_to equal to the day is
 * left out, one without valid_to stays. Sorting down to _id keeps the order fixed, so the same
 * number picks the same field.
 */
export const fieldsOn = (day: Date): Field[] =>
  Fields.find({ archived: null, valid_from: { $lte: day } }, { sort: { created: 1, name: 1, _id: 1 } })
    .fetch()
    .filter(({ valid_to }) => !valid_to || valid_to > day)
/**
 * $ne also matches a missing value, so a harvest without is_not_confirmed or done counts as
 * confirmed and done.
 */
const harvests = () =>
  Activities.find(
    { archived: null, is_not_confirmed: { $ne: true }, done: { $ne: false }, activity_type: 'harvesting' },
    { sort: { from_date: 1, created: 1, _id: 1 } },
  ).fetch()

/** As whoever says yes to all that he is asked about the crops of a sowing. */
export async function recordCrops(life: Pick<Life, 'call'>, asked: SowingOfWork): Promise<void> {
  for (const change of await life.call(ActivitiesApi.getCropsOfSowing, { ...asked, alone: true })) {
    // Some changes give no recording, and those are passed over.
    const recording = recordingOf(change, asked)
    if (recording) await life.call(FieldCropsApi.recordForSowing, recording)
  }
}

/** Of each field, in however many records. */
function harvested(): Map<string, number> {
  // Areas of one field add up over records: 3 ha in one harvest and 2 ha in another give 5. That
  // is why dividing a harvest should leave these sums as they were.
  const hectares = new Map<string, number>()
  for (const { land_area_id: id, covered_area = 0 } of harvests().flatMap(({ land_areas = [] }) => land_areas))
    hectares.set(id, (hectares.get(id) ?? 0) + covered_area)
  return hectares
}

/** Leaves one field in a harvest that somebody has open, and writes down the others by themselves. */
async function divideHarvest(life: Life, { _id, land_areas = [] }: Activity, field: number): Promise<void> {
  const kept = life.pick(land_areas, field)!
  // The kept field stays in the work under _id, the other rows go to other_crops. Fields in gone
  // drop out of both, so if the kept one is among them, land_areas is sent empty.
  const save = (before: Activity['land_areas'], gone: readonly string[] = []) => {
    const isLeft = ({ land_area_id }: { land_area_id: string }) => !gone.includes(land_area_id)
    const rows = land_areas.filter(area => area !== kept && isLeft(area))
    const edits = { _id, before: { land_areas: before }, land_areas: [kept].filter(isLeft), other_crops: [{ rows }] }
    return life.call(ActivitiesApi.submitActivity, edits as ActivityDraft)
  }
  // The first try claims the land as it was when the harvest was read. If it has changed since,
  // the second try sends the present land as before and leaves out the fields that the refusal
  // lists as divided.
  await save(land_areas).catch((refusal: Failure) => {
    // his own land has a record of its own by now
    if (refusal.reason === 'activities.form.dividedMeanwhile') return undefined
    if (refusal.error !== 'common.changedMeanwhile') throw refusal
    // he wants his own land in it all the same
    return save(Activities.findOne(_id)!.land_areas, (refusal.details as Divided).divided)
  })
}

/**
 * Months count from zero: for 2026 a winter crop is sown on 25 September 2025 and a spring one on
 * 25 March 2026, at seven.
 */
const dayOfSowing = (input_id: string, year: number) =>
  WINTER_CROPS.includes(input_id) ? new Date(year - 1, 8, 25, 7) : new Date(year, 2, 25, 7)

const sowOn = (life: Life, field: Field, share: number, input_id: string, from_date: Date) =>
  life.call(ActivitiesApi.submitActivity, {
    activity_type: 'planting',
    from_date,
    to_date: new Date(from_date.getTime() + HOUR),
    done: true,
    land_areas: [{ land_area_id: field._id, covered_area: field.size! * share }],
    inputs: [seedOf(input_id)],
  })

/** What people do with crops by writing down works. */
export const cropSteps = {
  'sow a part, and maybe the rest the next day': step({
    given: fc.record({
      chosen,
      crop: chosen,
      year: fc.constantFrom(2025, 2026),
      share: fc.constantFrom(0.3, 0.5, 0.8),
      isWhole: fc.boolean(),
    }),
    weight: 2,
    async take(life, { chosen, crop, year, share, isWhole }) {
      const input_id = life.pick(CROPS, crop)!
      const day = dayOfSowing(input_id, year)
      const field = life.pick(fieldsOn(day), chosen)
      if (!field || day > new Date()) return undefined
      // With a share of 0.3 and isWhole, 0.3 of the field is sown on the first day and 0.7 exactly
      // 24 hours later, as two works.
      for (const [i, part] of (isWhole ? [share, 1 - share] : [share]).entries()) {
        const work = await sowOn(life, field, part, input_id, new Date(day.getTime() + i * 24 * HOUR))
        await recordCrops(life, { _id: work._id, after: sowingIn(work) })
      }
      return `${seedOf(input_id).input_name} on ${share} of ${field.name} for ${year}${isWhole ? ', and on the rest' : ''}`
    },
  }),
  'sow and take it back': step({
    given: fc.record({
      chosen,
      crop: chosen,
      year: fc.constantFrom(2025, 2026),
      share: fc.constantFrom(1, 1, 0.5),
      way: fc.constantFrom('deleted', 'archived', 'planned', 'corrected and deleted'),
    }),
    weight: 2,
    keeps: [
      'fields: past harvests',
      'fields: hectares of crops',
      'reports: what each field was given',
      'reports: nitrogen a hectare',
      'crops: economics',
      'stores: stocks',
      'people: hours and pay',
    ],
    async take(life, { chosen, crop, year, share, way }) {
      const input_id = life.pick(CROPS, crop)!
      const from_date = dayOfSowing(input_id, year)
      const field = life.pick(fieldsOn(from_date), chosen)
      if (!field || from_date > new Date()) return undefined
      const work = await sowOn(life, field, share, input_id, from_date)
      const { _id } = work
      let sowing = sowingIn(work)
      await recordCrops(life, { _id, after: sowing })
      if (way === 'corrected and deleted') {
        // The replacement comes from the same season, so the date of the work still suits it: 105
        // becomes 97, and 97 becomes 105.
        const ofSeason = WINTER_CROPS.includes(input_id) ? WINTER_CROPS : SPRING_CROPS
        const inputs = [seedOf(ofSeason.find(id => id !== input_id)!)]
        const before = { inputs: work.inputs }
        const corrected = sowingIn(await life.call(ActivitiesApi.submitActivity, { _id, inputs, before }))
        await recordCrops(life, { _id, before: sowing, after: corrected })
        // The last recordCrops must withdraw what was recorded last, which after a correction is
        // the corrected sowing.
        sowing = corrected
      }
      if (way === 'archived') await life.call(ActivitiesApi.archiveActivity, { id: _id })
      else if (way === 'planned')
        await life.call(ActivitiesApi.submitActivity, { _id, done: false, before: { done: true } })
      else await life.call(ActivitiesApi.removeActivity, { id: _id })
      // With before and no after, the sowing is reported as gone, whichever way it was withdrawn.
      await recordCrops(life, { _id, before: sowing })
      return `${seedOf(input_id).input_name} on ${share} of ${field.name} for ${year}, ${way}`
    },
  }),
  'two people divide a harvest': step({
    given: fc.record({ chosen, one: chosen, other: chosen }),
    keeps: ['crops: costs', 'people: hours and pay'],
    async take(life, { chosen, one, other }) {
      const harvest = life.pick(
        harvests().filter(({ land_areas = [] }) => land_areas.length > 1),
        chosen,
      )
      if (!harvest) return undefined
      const before = harvested()
      // Both get the harvest as it was read once, so the second person saves from a form that the
      // first has already made out of date.
      for (const field of [one, other]) await divideHarvest(life, harvest, field)
      const now = harvested()
      // A field that vanished counts as 0 ha and fails; differences up to 0.01 ha are let through
      // as rounding.
      for (const [id, hectares] of before)
        if (Math.abs(hectares - (now.get(id) ?? 0)) > 0.01)
          throw new Error(`${hectares} ha of ${Fields.findOne(id)?.name} became ${now.get(id)} ha`)
      return `${harvest.land_areas!.length} fields on ${harvest.from_date.toLocaleString('cs')}`
    },
  }),
}
