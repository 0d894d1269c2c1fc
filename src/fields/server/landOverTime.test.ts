/*
 * Checks that changing a field's land, or taking such a change back, leaves the farm's seasons,
 * books, costs, groups and plans as they were. A farm is built on a real test server, read through
 * the same calls a page would make, changed, and read again; the two readings are then compared.
 * farmOf, neighbours and sideBySide build the starting points, seasonOf collects what is compared,
 * and drawSmaller, divide, saveList and takeBack make the changes. The server and one faked clock
 * are shared, so a farm's name has to be unique and steps that must differ in time have to move
 * the clock themselves.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import { priceWork } from '../../crops/data/economics/activityCosts.ts'
import { restOf, worksByCrop } from '../../crops/data/economics/cropRows.ts'
import { cropsOnLand, onItsLand } from '../../crops/data/economics/land.ts'
import '../../crops/server/index.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import '../../eagri/server/index.ts'
import { writeBlock } from '../../eagri/server/portal/writing.ts'
import { ring } from '../../eagri/testing/ministry.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Notes } from '../../notes/data/notes.ts'
import '../../notes/server/index.ts'
import { only, ownedWhere } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import type { CropOfWorks } from '../../reports/data/cropsOfWorks.ts'
import type { FertilizerReportRow } from '../../reports/data/fertilizerRows.ts'
import type { PlantProtectionRow } from '../../reports/data/protections.ts'
import '../../reports/server/index.ts'
import '../../satellite/server/index.ts'
import { landSince } from '../data/countedTwice.ts'
import { isGivenUpBefore } from '../data/endedFields.ts'
import { type CropsCoverages, type FieldCrop, FieldCrops } from '../data/fieldCrops.ts'
import { type Field, Fields } from '../data/fields.ts'
import type { FieldsOnBlock } from '../data/fieldsOnBlock.ts'
import { FieldsGroups, plannedCrops } from '../data/fieldsGroups.ts'
import { membersOn } from '../data/groupRecords.ts'
import { BECAME, relativesOf } from '../data/relatives.ts'
import { knowCrops, strip } from './testing.ts'
import './index.ts'

// Date alone is faked, so the server's timers and promises run for real while the day stands
// still. On 15 October 2026 the harvest of 2026 is over and the rye of overWinter, sown on 25
// September, already stands. The clock moves when a test sets it, so two saves with no step
// between them fall into the same millisecond.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-10-15T09:00Z') })
/**
 * One server with one database serves the whole run. Nothing is cleared between tests, so what
 * keeps farms apart is the name given to farmOf.
 */
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  // With CH_N 27 a dose of 100 kg/ha brings 27 kg of nitrogen per hectare, which is the figure
  // that the nitrogen rows of the divided field are compared with further down.
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  knowCrops('barley', 'wheat', 'rape', 'rye')
})
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

/**
 * Widths of strips are what the expected hectares are computed from: 0.01 degrees are about 24.4
 * ha, so 0.001 is about 2.44 ha. A cut from 15 to 15.003 thus gives 7.32 ha, and one from 15 to
 * 15.006 gives 14.64 ha.
 */
const polygon = strip(15, 15.01)
/**
 * The entered size, which is a little less than what the outline measures. That is why half of it
 * by hand is 12.2 but half of it drawn is expected as 12.21, and why 24.41 or 34.41 turn up after
 * a division.
 */
const size = 24.4
/**
 * A time without a zone is read as local time, unlike a bare date, which is read as UTC. The same
 * value is passed when a field is reopened, so that its validity begins again where it began.
 */
const valid_from = new Date('2015-01-01T00:00')

/**
 * Positions matter as well as values: wholeYears takes its years from here by index, and in tests
 * that read all four seasons before[1] is 2025 and before[2] is 2026.
 */
const YEARS = [2024, 2025, 2026, 2027]
/**
 * Sown in one year and harvested in the next, except for the first. The works that farmOf enters
 * in April, May and July fall within the crop harvested that year: on 15 July 2026 the rape still
 * has five days to stand. The planned spraying of 20 November 2026 falls on the rye.
 */
const overWinter = [
  ['barley', '2024-03-01', '2024-08-15'],
  ['wheat', '2024-09-20', '2025-08-05'],
  ['rape', '2025-08-25', '2026-07-20'],
  ['rye', '2026-09-25', '2027-08-10'],
] as const
/** As the ministry's portal delivers them. */
const wholeYears = ['barley', 'wheat', 'rape', 'rye'].map(
  (crop, i) => [crop, `${YEARS[i]}-01-01`, `${YEARS[i]}-12-31`] as const,
)

/** A farm of one field, worked and harvested each year, with a plan for the next; also as a group with another one. */
async function farmOf(name: string, crops: readonly (readonly [string, string, string])[], inGroup = false) {
  // The name goes into the login, into IDDPB and into ZKOD. onBlock and takeBack look fields up by
  // the latter two, so a name used twice would mix the land of two farms.
  const jana = await server.person(`${name}@farma.cz`)
  // Runs work as this person. Records inserted through it don't state a user_id, yet are found by
  // it later, so a direct insert outside of it would not belong to the farm.
  const as = <R>(work: () => R) => asUser(jana.userId, work)
  const land_area = { IDDPB: name, ZKOD: name, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
  // The block and the field begin with the same outline, hectares and land_area. Through land_area
  // the field is found in the list of its block.
  const field = as(() => {
    EagriLandAreas.insert({ size, land_area, polygon })
    return Fields.insert({ name: 'Lán', size, valid_from, land_area, polygon, can_update: true })
  })
  // The works below use this list even when the farm has a group. They are on the first field
  // alone, so a group's crop has to be found for them through that field.
  const land_areas = [{ land_area_id: field, covered_area: size }]
  // The second member has neither an outline nor a land_area. It is therefore not in the list of
  // the block and takeBack leaves it alone; its 10 ha simply add to the season, 34.4 instead of
  // 24.4.
  if (inGroup) {
    const other = as(() => Fields.insert({ name: 'Klínek', size: 10, valid_from }))
    const members = [...land_areas, { land_area_id: other, covered_area: 10 }]
    await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas: members })
  }
  // Undefined without a group, and that decides below whether a crop is entered for the group or
  // for the field. A crop gets one of the two keys, not both.
  const group = FieldsGroups.findOne({ user_id: jana.userId })?._id
  as(() => {
    // The creation time is set to the day of sowing instead of the faked now. Otherwise past crops
    // would look as if they had been entered at the moment of the test, together with whatever the
    // change itself writes.
    for (const [crop_id, from, to] of crops)
      FieldCrops.insert({
        crop_id,
        crop_name: crop_id,
        ...(group ? { land_areas_group_id: group } : { land_area_id: field }),
        valid_from: new Date(`${from}T00:00`),
        valid_to: new Date(`${to}T23:59`),
        created: new Date(from),
      })
    // Done between 8 and 10 in the morning for 1000, on the whole first field. What is passed in
    // more comes last and so overrides these values, as the planned spraying does.
    const work = (activity_type: string, day: string, more: Partial<Activity> = {}) =>
      Activities.insert({
        activity_type,
        from_date: new Date(`${day}T08:00`),
        to_date: new Date(`${day}T10:00`),
        land_areas,
        price: 1000,
        ...more,
      })
    // Shared by the fertilizer and the spray, which add their own type and id. The dose is per
    // hectare, so the amounts in the books depend on the hectares that a report finds.
    const input = { id: 'a', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' }
    // One work for each of the books that seasonOf reads, in three harvest years. The day in July
    // comes before the end of the crops in overWinter, wholeYears and forYears. In caught nothing
    // stands yet in the spring of 2024, as its first crop is sown that September.
    for (const year of [2024, 2025, 2026]) {
      work('fertilizing', `${year}-04-10`, { inputs: [{ ...input, input_type: 'fertilizer', input_id: 'nitrate' }] })
      work('spraying', `${year}-05-10`, { inputs: [{ ...input, input_type: 'chemical', input_id: 'spray' }] })
      work('harvesting', `${year}-07-15`)
    }
    // The one work that lies ahead of the clock. It is what plansOf finds, and it has to follow
    // the land when a field becomes others and come back with it.
    work('spraying', '2026-11-20', { planned: true, done: false })
  })
  return { jana, as, field, group, code: name }
}
type Farm = Awaited<ReturnType<typeof farmOf>>

/**
 * One stand that is harvested in four seasons. Unlike the other lists it is still growing at the
 * time of the change, so the same entry belongs both to past harvests and to the one ahead.
 */
const forYears = [['wheat', '2024-03-01', '2027-08-10']] as const

/** With a crop between the harvest and the next sowing, over the winter too. */
const caught = [
  ['wheat', '2024-09-20', '2025-08-05'],
  ['rape', '2025-08-10', '2025-11-30'],
  ['barley', '2026-03-01', '2026-08-01'],
  ['rape', '2026-08-10', '2027-02-28'],
  ['rye', '2027-03-10', '2027-08-10'],
] as const

/**
 * Rounds to 0.01 ha, so that shares computed from outlines can be compared: 14.6449 becomes 14.64.
 * Missing hectares become 0, so an absent covered area shows up in the expected texts as 0 and
 * doesn't throw.
 */
const are = (hectares: number | undefined) => Math.round((hectares ?? 0) * 100) / 100

/** Hectares of crops and of the list, what the books tell the inspector, and what each crop has cost. */
async function seasonOf({ jana }: Farm, season: number) {
  // The season is asked for as a calendar year in local time, with the last minute of December
  // included. Crops are chosen by season instead, so a crop sown in autumn is reported with the
  // year of its harvest.
  const [from, to] = [new Date(`${season}-01-01T00:00`), new Date(`${season}-12-31T23:59`)]
  const { crops, land_area_ha_sum } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season })
  // The list of fields is taken at 1 June, a day on which a change made in October must not show.
  // Its sizes are added up, so a field that is counted beside its own parts would make the sum too
  // large.
  const fields = await jana.call<Field[]>('Orvana_Fields_GetFieldsFiltered', { validIn: new Date(`${season}-06-01`) })
  // The three reports share the crop and the activities of a row, which is all that is read here.
  // A row becomes a text such as "wheat 24.4 of 24.4": worked hectares, then those of the land at
  // that time. The order is kept as the server gives it, so it is part of the comparison unless a
  // test sorts it.
  const book = async (name: string) => {
    const rows = await jana.call<PlantProtectionRow[]>(`Orvana_Reports_Get${name}Report`, { season, from, to })
    return rows.flatMap(({ crop, activities }) =>
      activities.map(work => `${crop} ${are(work.coveredAreaHa)} of ${are(work.fieldAreaHa)}`),
    )
  }
  // The same year under the names that the activities' methods expect. Works and the crops they
  // were done for are fetched apart and brought together below.
  const year = { dateFrom: from, dateTo: to }
  const works = await jana.call<Activity[]>('Orvana_Activities_findByDates', year)
  const cropsOf = cropsOnLand(await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', year))
  // Leaves out wages, moves, machines and insurance, so that a cost comes from the price a work
  // was entered with. A difference then means that a work was put to another crop or another share
  // of land.
  const free = {
    wages: new Map(),
    priceOfMove: () => 0,
    machineById: () => undefined,
    insuranceOf: () => 0,
  }
  // The work is first put on its land as it was, then priced against the crops found there.
  // Pricing it on the land as listed today would divide the cost by fields that didn't exist then.
  const priced = works.map(work => priceWork(onItsLand(work), { ...free, cropsOf }))
  // Nothing but works is wanted per crop, so what else a crop could bring is given as zero. What
  // worksByCrop doesn't place comes out of restOf as forNoCrop, which is expected to be 0 where
  // every work has a crop.
  const costs = worksByCrop(priced, () => ({ price: 0, items: [] }))
  return {
    crops: crops.map(crop => `${crop.crop_name} ${are(crop.land_area_ha)}`).sort(),
    grown: are(land_area_ha_sum),
    june: are(fields.reduce((sum, field) => sum + field.size!, 0)),
    spread: await book('FieldsFertilizers'),
    sprayed: await book('PlantsProtection'),
    worked: await book('FieldsActivities'),
    costs: [...costs.values()].map(crop => `${crop.name} ${crop.costs}`).sort(),
    forNoCrop: restOf(priced, new Map(), costs).costs,
  }
}
/**
 * Tells for a plan whether its fields are still in use and how many hectares it has there, without
 * ids. For an untouched farm that is [[null, 24.4]]; a plan left behind on a removed field would
 * show a date instead of null.
 */
const plansOf = ({ as, jana }: Farm) =>
  as(() =>
    Activities.find({ user_id: jana.userId, planned: true }).map(({ land_areas = [] }) =>
      land_areas.map(({ land_area_id, covered_area }) => [Fields.findOne(land_area_id)?.archived, are(covered_area)]),
    ),
  )

/**
 * Reads the entries of the original field with their exact times, oldest first. A crop cut short
 * by a change and not lengthened again when that is taken back shows here even if its season still
 * looks right. For a group the list is empty, since its crops are entered for the group.
 */
const entriesOf = ({ field }: Farm) =>
  FieldCrops.find({ land_area_id: field, archived: null }, { sort: { valid_from: 1 } }).map(
    ({ crop_id, valid_from, valid_to }) => [crop_id, valid_from, valid_to],
  )

/**
 * The list as it is now, with the code and square that have to go back with it. Tests ask again
 * before each change, because a change can replace a field by a new record with another id.
 */
const onBlock = ({ jana, code }: Farm) => jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', code, new Date())
/**
 * By default leaves the western half, about 12.21 ha. The field is taken from the block and not
 * from the farm, so a second call shrinks what the first one left. The outline read just before
 * goes along as the state that the change starts from.
 */
async function drawSmaller(farm: Farm, since: string, east = 15.005) {
  const _id = (await onBlock(farm)).fields[0]!._id!
  const drawn = { _id, polygon: strip(15, east), since: new Date(`${since}T00:00`) }
  await farm.jana.call('Orvana_Fields_ReshapeField', { ...drawn, before: { polygon: Fields.findOne(_id)!.polygon } })
}
/**
 * The same kind of change without an outline: the first field is saved with 10 ha instead of 24.4,
 * and resizedSince tells from which day that holds. How the lost hectares lie is not known to the
 * server in this case.
 */
async function typeSmaller(farm: Farm, since: string) {
  const { code, square, fields } = await onBlock(farm)
  await farm.jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
    code,
    square,
    before: { fields },
    validIn: new Date(),
    fields: [{ ...fields[0], size: 10 }],
    resizedSince: new Date(`${since}T00:00`),
  })
}
/**
 * Takes pairs of a western and an eastern edge and turns them into outlines. [15, 15.003] and
 * [15.003, 15.01] give about 7.32 and 17.08 ha; the second begins where the first ends, so nothing
 * is lost between them.
 */
const divide = ({ jana }: Farm, id: string, ...cuts: [number, number][]) =>
  jana.call(
    'Orvana_Fields_CreateNewFieldsFromPolygons',
    id,
    cuts.map(cut => strip(...cut)),
  )
/** As the page of the field asks for it: what has its land now goes first. */
async function takeBack(farm: Farm) {
  // Read from the record of the first field, which exists even while the field is no longer in
  // use. The search below goes by this code without naming a user, one more reason for names that
  // aren't repeated.
  const { ZKOD } = Fields.findOne(farm.field)!.land_area!
  // The list is fetched before the loop, so archiving doesn't change what is walked through. The
  // field itself is skipped because it can be ended without being archived.
  for (const { _id } of Fields.find({ archived: null, 'land_area.ZKOD': ZKOD }).fetch())
    if (_id !== farm.field) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
  // No end is passed, so the field is open again and valid from its first day. This is the call
  // that has to bring back crops, plans, groups and notes from what the field had become.
  await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id: farm.field, valid_from })
}
/**
 * Writes the block as the registry would deliver it: 24.4 ha until 30 September 2026 and 20 ha
 * from 1 October. Seasons up to 2026 must go on being counted with the former figure.
 */
const ministry = ({ as, code }: Farm) =>
  as(() => {
    const record = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R' }
    const versions = [
      { PLATNOSTOD: '2015-01-01', PLATNOSTDO: '2026-09-30', VYMERA: String(size) },
      { PLATNOSTOD: '2026-10-01', VYMERA: '20' },
    ]
    // The present state is the last of the versions together with an outline. It has no end date,
    // which marks it as the one in force.
    const now = { ...record, ...versions[1], GEOMETRIE: `POLYGON (${ring(0, 0, 2000, 100)})` }
    writeBlock({ record: now, versions })
  })

/**
 * Saves the list of the block after change has rewritten it. An item that keeps its _id is the
 * same field with other hectares, one without is new, and a field left out loses its place in the
 * list. The clock moves on afterwards, so a following save is later than this one.
 */
async function saveList(farm: Farm, change: (fields: FieldsOnBlock['fields']) => object[]) {
  const { code, square, fields } = await onBlock(farm)
  const asked = { code, square, before: { fields }, validIn: new Date(), fields: change(fields) }
  await farm.jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', asked)
  later()
}

/** Divides the field in the list of its block, and has both parts give land to a third one there. */
async function takeFromBoth(farm: Farm) {
  // First 24.4 ha become 14.4 and 10. Then these give 5 and 3, which leaves 9.4 and 7 beside the
  // new 8, again 24.4 in all. The third field so comes from two parts that themselves come from
  // one.
  await saveList(farm, ([whole]) => [{ ...whole, size: 14.4 }, { name: 'Druhé', size: 10 }]) // prettier-ignore
  await saveList(farm, parts => [
    ...parts.map(part => ({ ...part, size: part.size - (part.name === 'Druhé' ? 3 : 5) })),
    { name: 'Třetí', size: 8 },
  ])
}

/**
 * Moves the clock by a minute. Without it successive changes would carry the same time, and
 * nothing would tell which of two records came first.
 */
const later = () => vi.setSystemTime(Date.now() + 60_000)
// Many tests move the clock, some by weeks. The next one counts on 15 October again, when the
// harvest is over and the rye stands.
afterEach(() => void vi.setSystemTime(new Date('2026-10-15T09:00Z')))
/**
 * Cuts at three tenths and not in the middle, so the parts have about 7.32 and 17.08 ha. Unequal
 * parts show it when a share is given to the wrong one.
 */
const halve = (farm: Farm) => divide(farm, farm.field, [15, 15.003], [15.003, 15.01])

/** Until which season all stays as it was. */
const changes: [what: string, change: (farm: Farm) => unknown, until: number][] = [
  ['is drawn smaller since the harvest', farm => drawSmaller(farm, '2026-10-01'), 2026],
  ['is drawn smaller since New Year', farm => drawSmaller(farm, '2026-01-01'), 2025],
  ['is typed smaller since last autumn', farm => typeSmaller(farm, '2025-10-01'), 2025],
  [
    'is drawn smaller twice, divided and renamed',
    async farm => {
      // Both days lie after the harvest of 2026, so the seasons up to that year must not notice.
      // After the two steps 9.76 ha are left, which are renamed and then divided into twice 4.88.
      await drawSmaller(farm, '2026-10-01')
      await drawSmaller(farm, '2026-10-10', 15.004)
      // Asked for anew after the drawing, since the field on the block is then another one than at
      // the start. The renamed field is also the one to be divided.
      const { _id } = (await onBlock(farm)).fields[0]!
      await farm.jana.call('Orvana_Fields_UpdateFieldName', { _id, name: 'Zbytek' })
      await divide(farm, _id!, [15, 15.002], [15.002, 15.004])
    },
    2026,
  ],
  ['has other hectares in the registry since October', ministry, 2026],
  [
    'is drawn smaller by mistake, and taken back',
    async farm => {
      // Drawn smaller since the very day of the clock and taken back on it, with no minute between
      // the two. The season of 2027 is compared as well, for nothing may be left of the smaller
      // field.
      await drawSmaller(farm, '2026-10-15')
      await takeBack(farm)
    },
    2027,
  ],
  [
    'is drawn smaller since New Year by mistake, and taken back',
    async farm => {
      // While it lasts, this reaches back over the whole season of 2026. Taking it back therefore
      // has to restore works and crops of a harvest that is already over, not just what lies
      // ahead.
      await drawSmaller(farm, '2026-01-01')
      await takeBack(farm)
    },
    2027,
  ],
  [
    'is divided by mistake, and taken back',
    async farm => {
      await divide(farm, farm.field, [15, 15.003], [15.003, 15.01])
      await takeBack(farm)
    },
    2027,
  ],
  [
    'is divided by mistake twice, and taken back each time',
    async farm => {
      // The second round begins from a field that was given back once already and has archived
      // parts. What the first round left behind must not be counted again.
      for (const _ of 'ab') {
        await halve(farm)
        later()
        await takeBack(farm)
        later()
      }
    },
    2027,
  ],
  [
    'is drawn smaller and its rest divided, and all is taken back',
    async farm => {
      // Two levels: the field becomes its western half, and that half becomes 4.88 and 7.32 ha.
      // takeBack archives what is in use now and reopens the first field directly, past the level
      // between them.
      await drawSmaller(farm, '2026-10-15')
      later()
      await divide(farm, (await onBlock(farm)).fields[0]!._id!, [15, 15.002], [15.002, 15.005])
      later()
      await takeBack(farm)
    },
    2027,
  ],
  ['is divided in the list, and both parts give land to a third one', takeFromBoth, 2026],
  [
    'is divided in the list, both parts give land to a third one, and all is taken back',
    async farm => {
      await takeFromBoth(farm)
      await takeBack(farm)
    },
    2027,
  ],
  [
    'is divided in the list, its parts give land to a third one twice, and all is taken back each time',
    async farm => {
      // Starts like takeFromBoth, but the two parts are kept in mind so that they themselves can
      // be given back in each round.
      await saveList(farm, ([whole]) => [{ ...whole, size: 14.4 }, { name: 'Druhé', size: 10 }]) // prettier-ignore
      const onFarm = () => farm.as(() => Fields.find(landSince(new Date())).fetch())
      // In the run with a group the farm has a second field that is not on this block. It must be
      // neither archived nor reopened here.
      const parts = onFarm().filter(({ name }) => name !== 'Klínek')
      // A day passes, so that the parts have stood for a while before they give land away. The
      // third field then begins on 16 October, which is the new day of the clock.
      vi.setSystemTime(Date.now() + 86_400_000)
      const valid_from = new Date('2026-10-16T00:00')
      for (const _ of 'ab') {
        // Both parts give 4 ha: 14.4 and 10 become 10.4 and 6, beside the new 8. The second round
        // starts from the same sizes, as the parts have been reopened by then.
        await saveList(farm, listed => [
          ...listed.map(part => ({ ...part, size: part.size - 4 })),
          { name: 'Třetí', size: 8, valid_from },
        ])
        for (const { _id, name } of onFarm())
          if (name !== 'Klínek') await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
        // Every part gets its own first day again, not that of the original field, so that the
        // parts still follow on from it.
        for (const part of parts)
          await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id: part._id, valid_from: part.valid_from })
        later()
      }
      // After two rounds only the parts are in use. Now they go too, and the field has to have
      // what it had before the first list was saved.
      await takeBack(farm)
    },
    2027,
  ],
  [
    'is divided, taken back, and the registry has other hectares',
    async farm => {
      // The registry's figures arrive after the field is whole again. They hold from 1 October, so
      // 2027 is left out of the comparison while the harvests before stay.
      await halve(farm)
      later()
      await takeBack(farm)
      later()
      await ministry(farm)
    },
    2026,
  ],
  [
    'is drawn smaller, and the registry has other hectares',
    async farm => {
      // Here the field is drawn smaller before the registry's figures come, and in the next case
      // after them. The past must come out the same in either order.
      await drawSmaller(farm, '2026-10-01')
      later()
      await ministry(farm)
    },
    2026,
  ],
  [
    'has other hectares, and is divided since',
    async farm => {
      await ministry(farm)
      later()
      await drawSmaller(farm, '2026-10-10')
    },
    2026,
  ],
]

// Multiplies the changes by the ways in which crops can be entered. The name joins a word for the
// crops with the index of the change, which gives every farm its own login and block.
test.each(
  changes.flatMap(([what, change, until], i) => [
    { what, change, until, name: `zima${i}`, how: 'sown in autumn', crops: overWinter, inGroup: false },
    { what, change, until, name: `rok${i}`, how: 'entered for whole years', crops: wholeYears, inGroup: false },
    { what, change, until, name: `mezi${i}`, how: 'between the harvests too', crops: caught, inGroup: false },
    { what, change, until, name: `hon${i}`, how: 'entered for a group', crops: wholeYears, inGroup: true },
    // this year's harvest goes on with the parts, unless they are taken back
    ...(until > 2026
      ? [{ what, change, until, name: `leta${i}`, how: 'for years', crops: forYears, inGroup: false }]
      : []),
  ]),
)('seasons stay as they were when a field with crops $how $what', async ({ change, until, name, crops, inGroup }) => {
  // The farm is read before and after with the same function for the same years. The years after
  // until are left out, because there the change is meant to show.
  const farm = await farmOf(name, crops, inGroup)
  const years = YEARS.filter(year => year <= until)
  const seasons = () => Promise.all(years.map(year => seasonOf(farm, year)))
  const before = await seasons()
  const [plans, entries] = [plansOf(farm), entriesOf(farm)]
  // Makes sure that the comparison isn't one of empty results. The second season is 2025, when
  // each of the lists has wheat; with the group's other field 24.4 ha become 34.4, while the
  // spraying stays on 24.4.
  expect(before[1]).toMatchObject({ grown: inGroup ? 34.4 : 24.4, forNoCrop: 0, sprayed: ['wheat 24.4 of 24.4'] })
  await change(farm)
  expect(await seasons()).toEqual(before)
  // Plans and entries are on the original field again only where the change is taken back. In the
  // other cases they have gone on to what the field became.
  if (until > 2026) expect([plansOf(farm), entriesOf(farm)]).toEqual([plans, entries])
  // works since the day from which there is less land are still for the crop that they were done for
  expect((await seasonOf(farm, 2026)).forNoCrop).toBe(0)
})

test.each([
  ['day after day', 86_400_000],
  ['within a day', 0],
])(
  'land that was divided and joined again and again, %s, has its crop and its books as before',
  async (when, pause) => {
    // The two names for the pause have 13 and 12 letters, so the farms differ.
    const farm = await farmOf(`dokola${when.length}`, forYears)
    const seasons = async () => {
      const all = []
      for (const year of YEARS) all.push(await seasonOf(farm, year))
      return all
    }
    const before = await seasons()
    // Starts in December, after the last work of the farm, so that none of the works falls among
    // the changes that follow.
    vi.setSystemTime(new Date('2026-12-20T09:00'))
    // The given fields have no _id, so each save replaces what was there by new records. saveList
    // already adds a minute; a pause of a day stretches the forty saves over as many days, while
    // without it they take forty minutes.
    const saveNext = async (...fields: object[]) => {
      await saveList(farm, () => fields)
      vi.setSystemTime(Date.now() + pause)
    }
    // Twenty times two halves of 12.2 ha and then a whole of 24.4 under a new name. The last field
    // is forty steps away from the first, and its crop and hectares have passed through all of
    // them without being rounded away or counted twice.
    for (let time = 1; time <= 20; time++) {
      await saveNext({ name: 'Horní', size: size / 2 }, { name: 'Dolní', size: size / 2 })
      await saveNext({ name: `Celé ${time}`, size })
    }
    expect(await seasons()).toEqual(before)

    // Two ends of that chain: the one field that has the land now, and the record that it all
    // began with.
    const last = farm.as(() => Fields.findOne(landSince(new Date())))!
    const first = Fields.findOne(farm.field)!
    const cropsOn = ({ _id }: Field) => FieldCrops.find({ land_area_id: _id, archived: null }).map(crop => crop.crop_id)
    // The wheat is put right on the first field, and the last one has to follow over the whole
    // chain.
    await putRight(farm, first, 'wheat', 'barley')
    expect([first, last].map(cropsOn)).toEqual([['barley'], ['barley']])
    // it has had three harvests on the first one
    await putRight(farm, last, 'barley', 'rye')
    expect([first, last].map(cropsOn)).toEqual([['barley'], ['rye', 'barley']])
    // Once both name the same crop again, a single entry is left on the last field. Two entries of
    // barley would count its land twice.
    await putRight(farm, last, 'rye', 'barley')
    expect([first, last].map(cropsOn)).toEqual([['barley'], ['barley']])
    // With the last of the land removed, the first field must count as given up too, though it
    // went out of use long before by becoming others.
    const onFarm = farm.as(() => Fields.find(ownedWhere({ archived: null })).fetch())
    for (const { _id } of onFarm) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
    expect(farm.as(() => isGivenUpBefore(2029, first))).toBe(true)
  },
)

test('land whose border was moved again and again has its crop put right on all that it became', async () => {
  // One stand of wheat from 2024 to 2027, so there is a single entry to put right at the end.
  const farm = await farmOf('posouvana', forYears)
  vi.setSystemTime(new Date('2026-12-20T09:00'))
  // The field is divided once into two of 12.2 ha, and from then on just the border between them
  // moves.
  await saveList(farm, ([whole]) => [
    { ...whole, size: size / 2 },
    { name: 'Dolní', size: size / 2 },
  ])
  // The sizes swing between 10.2 and 14.2 in odd rounds and 11.2 and 13.2 in even ones, always
  // 24.4 together. Land goes there and back, so each of the two descends from the other many times
  // over.
  for (let time = 1; time <= 20; time++)
    await saveList(farm, parts =>
      parts.map((part, i) => ({ ...part, size: size / 2 + (i ? 1 : -1) * (1 + (time % 2)) })),
    )

  // Corrected on the original field, the entry has to reach both of today's fields.
  await putRight(farm, Fields.findOne(farm.field)!, 'wheat', 'rye')
  const land_area_id = { $in: farm.as(() => Fields.find(landSince(new Date())).fetch()).map(({ _id }) => _id) }
  const crops = FieldCrops.find({ land_area_id, archived: null }).fetch()
  // A crop without covered hectares has its whole field, which is written as "all" here. Were the
  // twenty moves left as shares, a number or a second entry would stand in its place.
  expect(crops.map(({ crop_id, covered_area }) => [crop_id, covered_area ?? 'all'])).toEqual([
    ['rye', 'all'],
    ['rye', 'all'],
  ])
})

test.each([
  ['the smaller field', 'horni', undefined],
  ['the smaller field, beside a part of the other', 'dil', 15],
  ['the larger field', 'dolni', undefined],
])(
  'land has had its crops when it is joined in autumn, though one stands until winter: on %s',
  async (_, name, part) => {
    const farm = await farmOf(name, [])
    // late is the field whose barley stands until the end of the year, early the one whose rape is
    // off by August. Which of them is the smaller one with 4.4 ha depends on the case.
    const [late, early] = name === 'dolni' ? ['Dolní', 'Horní'] : ['Horní', 'Dolní']
    vi.setSystemTime(new Date('2026-01-10T09:00'))
    // Neither has an _id, so both are new fields and the original one goes out of use in January,
    // before anything is sown.
    await saveList(farm, () => [{ name: 'Horní', size: 4.4 }, { name: 'Dolní', size: 20 }]) // prettier-ignore
    const sow = (name: string, crop_id: string, from: string, to: string, more: object = {}) => {
      // Looks the field up by its name among those in use, for this person alone. The crop is
      // entered through the server's own method, not inserted, so the rules for entering it apply.
      const land_area_id = farm.as(() => Fields.findOne(ownedWhere({ name, archived: null }))!._id)
      const time = { valid_from: new Date(`${from}T00:00`), valid_to: new Date(`${to}T23:59`) }
      return farm.jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id, ...time, ...more })
    }
    await sow(late, 'barley', '2026-04-07', '2026-12-31')
    await sow(early, 'rape', '2026-02-01', '2026-08-10', { covered_area: part })
    const figures = async () => {
      const { crops, grown } = await seasonOf(farm, 2026)
      return { crops, grown }
    }
    const before = await figures()
    // With rape on 15 of 20 ha the season has 4.4 + 15 = 19.4 ha; without a part it is the whole
    // 24.4.
    expect(before.grown).toBe(part ? 19.4 : size)
    vi.setSystemTime(new Date('2026-09-15T09:00'))
    // Joined on 15 September, after the rape and during the barley. The joined field must neither
    // spread the barley over 24.4 ha nor lose the rape that was harvested before.
    await saveList(farm, () => [{ name: 'Celé', size }])
    expect(await figures()).toEqual(before)
  },
)

test('fields that were joined have what they had, each its own, when that is taken back', async () => {
  const farm = await farmOf('spojeno', overWinter)
  const { jana, as, code } = farm
  const { land_area } = Fields.findOne(farm.field)!
  const [west, east] = [
    { polygon: strip(15, 15.004), size: 9.76 },
    { polygon: strip(15.004, 15.01), size: 14.64 },
  ]
  // The division into 9.76 and 14.64 ha is written straight to the records, so that the two begin
  // as independent fields and not as parts of one.
  Fields.update(farm.field, { $set: west })
  const other = as(() => Fields.insert({ name: 'Klín', valid_from, land_area, ...east, can_update: false }))
  // Crops of both fields for two seasons ahead. The first field already has the rye of overWinter,
  // and the wheat here overlaps it, so several entries have to find their way back to the right
  // field.
  const grown = [
    [farm.field, 'wheat', '2027-03-01', '2027-08-01'],
    [other, 'barley', '2026-09-20', '2027-08-01'],
    [other, 'rape', '2027-08-20', '2028-08-01'],
  ] as const
  as(() => {
    for (const [land_area_id, crop_id, from, to] of grown)
      FieldCrops.insert({
        land_area_id,
        crop_id,
        crop_name: crop_id,
        valid_from: new Date(from),
        valid_to: new Date(to),
      })
  })
  const land_areas = [{ land_area_id: farm.field, covered_area: 9.76 }]
  // The plan was entered for 24.4 ha and has to fit the field as it is now, or it would already
  // cover more than the field has.
  as(() => Activities.update(ownedWhere({ planned: true }), { $set: { land_areas } }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  // Compares ids and days as well as seasons. Equal hectares alone would not show that a crop had
  // come back on the wrong one of the two fields.
  const state = async () => ({
    seasons: await Promise.all([2026, 2027, 2028].map(year => seasonOf(farm, year))),
    plans: plansOf(farm),
    group: FieldsGroups.findOne({ user_id: jana.userId })!.land_areas.map(m => [m.land_area_id, are(m.covered_area)]),
    crops: FieldCrops.find({ land_area_id: { $in: [farm.field, other] }, archived: null })
      .fetch()
      .map(crop => [crop.land_area_id, crop.crop_id, dayOf(crop.valid_from), dayOf(crop.valid_to!)].join(' '))
      .sort(),
    drawn: as(() => Fields.find(landSince(new Date())).map(field => field._id)),
  })
  const before = await state()
  later()
  const { square, fields } = await onBlock(farm)
  // The first field gets 24.4 ha and the second is left out of the list, which is how two are
  // joined there.
  const joined = [{ ...fields[0], size: 24.4 }]
  const saved = { code, square, before: { fields }, validIn: new Date(), fields: joined }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', saved)
  later()
  const [made] = (await onBlock(farm)).fields
  expect((await onBlock(farm)).fields).toHaveLength(1)
  const all = { land_area_id: made!._id!, covered_area: 24.4, full_area: 24.4 }
  // Done on the joined field while it existed. It covers all of that field, so afterwards it has
  // to cover all of both.
  const work = as(() =>
    Activities.insert({ activity_type: 'tilling', from_date: new Date(), to_date: new Date(), land_areas: [all] }),
  )
  // The joined field goes before either of the former ones is back, so that the same land isn't in
  // use twice.
  await jana.call('Orvana_Fields_ArchiveField', { _id: made!._id })
  for (const _id of [other, farm.field]) await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  // The 24.4 ha fall apart into 9.76 and 14.64, and the full area of each follows its field. The
  // list is sorted by hectares, since the order of fields in a work isn't promised.
  const onEach = [west, east].map(each => ({ covered_area: each.size, full_area: each.size }))
  const worked = Activities.findOne(work)!.land_areas!
  expect(worked.sort((one, other) => one.covered_area! - other.covered_area!)).toMatchObject(onEach)
  // This work didn't exist when the first state was read, so it has to go before the two are
  // compared.
  Activities.remove(work)
  expect(await state()).toEqual(before)
})

test.each([false, true])(
  'a division in June that is taken back leaves the harvest its crop (group: %s)',
  async inGroup => {
    // In June the harvest of 15 July is still ahead, though farmOf has entered it as done. The
    // division so falls between the works of one crop.
    vi.setSystemTime(new Date('2026-06-15T09:00Z'))
    const farm = await farmOf(`cerven${inGroup}`, wholeYears, inGroup)
    const before = await seasonOf(farm, 2026)
    // Fertilizing, spraying and harvesting; the spraying planned for November isn't in this book.
    // A harvest whose crop got lost would change these rows.
    expect(before.worked).toHaveLength(3)
    await halve(farm)
    later()
    await takeBack(farm)
    expect(await seasonOf(farm, 2026)).toEqual(before)
  },
)

test.each([
  { land: 'a field', covered: size },
  { land: 'a half of a field', covered: size / 2 },
  { land: 'a half of a field whose part was divided too', covered: size / 2, isDividedTwice: true },
])('a group has its crops once on $land, when that is taken back', async ({ covered, isDividedTwice = false }) => {
  const farm = await farmOf(`clen${Math.round(covered)}${isDividedTwice}`, wholeYears, true)
  // The other member of the group is kept as it is. The first one is set to the whole field or to
  // a half, and the group's own sum to that plus 10 ha.
  const others = FieldsGroups.findOne(farm.group!)!.land_areas.slice(1)
  const land_areas = [{ land_area_id: farm.field, covered_area: covered }, ...others]
  FieldsGroups.update(farm.group!, { $set: { land_areas, covered_area: covered + 10 } })
  // Late in August the harvest of 2026 is over, so this tilling is already for the next crop: the
  // book of 2026 is expected to give it to rye although rape is entered until the end of December.
  const stubble = { from_date: new Date('2026-08-25T08:00'), to_date: new Date('2026-08-25T10:00') }
  const worked = [{ land_area_id: farm.field, covered_area: covered }]
  farm.as(() => Activities.insert({ activity_type: 'tilling', ...stubble, land_areas: worked }))
  const seasons = () => Promise.all(YEARS.map(year => seasonOf(farm, year)))
  const before = await seasons()
  expect(before[2]!.worked).toContain(`rye ${are(covered)} of ${are(covered)}`)
  await halve(farm)
  later()
  if (isDividedTwice) {
    // The smaller part, 7.32 ha, is divided in its turn into 2.44 and 4.88 ha. The group's half
    // then has to be put together from two levels.
    const part = Fields.findOne({ previous_field_id: farm.field }, { sort: { size: 1 } })!
    await divide(farm, part._id, [15, 15.001], [15.001, 15.003])
    later()
  }
  await takeBack(farm)
  expect(await seasons()).toEqual(before)
})

test('what was done on parts is on their field, with its crop, when the division is taken back', async () => {
  const farm = await farmOf('prace', overWinter)
  await halve(farm)
  later()
  // Sorting by size picks the smaller part of 7.32 ha. Without it either of the two could come
  // first, and the cuts further down lie on the smaller one.
  const part = Fields.findOne({ previous_field_id: farm.field }, { sort: { size: 1 } })!
  const input = { id: 'a', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1', input_id: 'spray' }
  // Sprayed on 5 of the 7.32 ha of the part. When the field is back the 5 ha stay what they are,
  // but the full area becomes that of the field, 24.4.
  const work = farm.as(() =>
    Activities.insert({
      activity_type: 'spraying',
      from_date: new Date(),
      to_date: new Date(),
      land_areas: [{ land_area_id: part._id, covered_area: 5, full_area: part.size }],
      inputs: [{ ...input, input_type: 'chemical' }],
    }),
  )
  // A note belongs to a single field, so it can't be shared out as hectares are. It has to move
  // from the part to the field as a whole.
  const note = farm.as(() => Notes.insert({ title: 'Stojí tu voda', land_area_id: part._id }))
  later()
  // the part has become others in its turn
  await divide(farm, part._id, [15, 15.001], [15.001, 15.003])
  later()
  await takeBack(farm)
  const onField = { land_area_id: farm.field, covered_area: 5, full_area: size }
  expect(Activities.findOne(work)!.land_areas).toMatchObject([onField])
  // On 15 October the rye has stood for three weeks, so the book gives the spraying to it, as 5 of
  // 24.4 ha.
  expect((await seasonOf(farm, 2026)).sprayed).toContain('rye 5 of 24.4')
  expect(Notes.findOne(note)!.land_area_id).toBe(farm.field)
})

test('a plan that was dropped after a division was taken back stays so when that happens again', async () => {
  const farm = await farmOf('znovu', overWinter)
  // A crop for 2028, later than the four that the farm has, so that it can be told apart by its
  // first day alone.
  const crop = {
    land_area_id: farm.field,
    valid_from: new Date('2027-09-01T00:00'),
    valid_to: new Date('2028-08-01T00:00'),
  }
  farm.as(() => FieldCrops.insert({ ...crop, crop_id: 'wheat', crop_name: 'wheat' }))
  const planned = () =>
    FieldCrops.find({ land_area_id: farm.field, valid_from: crop.valid_from, archived: null }).fetch()
  // One round of dividing and taking back, followed by what is planned for that day. Crop and
  // hectares are returned, where undefined stands for the whole field.
  const again = async () => {
    later()
    await halve(farm)
    later()
    await takeBack(farm)
    return planned().map(({ crop_id, covered_area }) => [crop_id, covered_area])
  }
  expect(await again()).toEqual([['wheat', undefined]])
  await farm.jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id: planned()[0]!._id })
  // The wheat of the first round was removed on purpose and replaced by barley on 10 ha. The
  // second round must not bring the wheat back from the archived parts of the first. The 10 ha
  // pass through measured parts, so they are compared to one decimal.
  farm.as(() => FieldCrops.insert({ ...crop, crop_id: 'barley', crop_name: 'barley', covered_area: 10 }))
  expect(await again()).toEqual([['barley', expect.closeTo(10, 1)]])
})

test('a winter crop that was ploughed in counts for its year on land that was drawn smaller while it stood', async () => {
  // Ploughed in on 10 April, with the smaller land holding from 1 March. At the end it stood on
  // the smaller field, so the season counts 12.21 ha of it and not 24.4 or both.
  const farm = await farmOf('zaorana', [['260', '2025-08-20', '2026-04-10']])
  await drawSmaller(farm, '2026-03-01')
  expect((await seasonOf(farm, 2026)).crops).toEqual(['260 12.21'])
})

test('works stay what they were when a field that got more land after them is drawn smaller', async () => {
  const farm = await farmOf('pripojena', [['wheat', '2025-09-20', '2026-08-05']])
  // The parcel had 24.4 ha until 19 May 2026 and 34.16 ha since. The wheat keeps to the former
  // 24.4, as the land added later wasn't sown with it.
  const PARCELAVERZE = [
    { PARCELAVERZEOD: '2015-01-01', PARCELAVERZEDO: '2026-05-19', VYMERA: size },
    { PARCELAVERZEOD: '2026-05-20', VYMERA: size * 1.4 },
  ]
  Fields.update(farm.field, { $set: { size: size * 1.4, polygon: strip(15, 15.014), parcel: { PARCELAVERZE } } })
  FieldCrops.update({ land_area_id: farm.field }, { $set: { covered_area: size } })
  // From June 29.28 of the 34.16 ha are left, still more than at the spraying of 10 May. That work
  // therefore has to be told with the 24.4 ha of its own day, not with a share of the later land.
  await drawSmaller(farm, '2026-06-01', 15.012)
  expect((await seasonOf(farm, 2026)).sprayed).toEqual(['wheat 24.4 of 24.4'])
})

test('a part of a divided field has its share of the former land, and all parts together have it all', async () => {
  const farm = await farmOf('podil', overWinter)
  // A quarter of the field and three quarters, 6.1 and 18.3 ha. The share of a part is its size
  // against the former land.
  await divide(farm, farm.field, [15, 15.0025], [15.0025, 15.01])
  const former = (ids: string[]) => farm.jana.call('Orvana_Fields_GetFormerLand', ids)
  // Archived parts are left out. After the second division the field also has parts from the
  // first, and these would otherwise be asked for along with today's.
  const partsNow = () =>
    Fields.find({ previous_field_id: farm.field, archived: null }, { sort: { size: 1 } }).map(({ _id }) => _id)
  const parts = partsNow()
  expect(await former([parts[0]!])).toEqual([{ _id: farm.field, share: expect.closeTo(0.25, 2) as number }])
  expect(await former(parts)).toEqual([{ _id: farm.field, share: expect.closeTo(1, 6) as number }])

  // divided elsewhere by mistake, it has other parts since
  later()
  // The former parts remain in the archive with the same previous field. They must not count when
  // shares are worked out again: 9.76 of 24.4 ha is 0.4, and the two parts of today make 1 between
  // them.
  await takeBack(farm)
  later()
  await divide(farm, farm.field, [15, 15.004], [15.004, 15.01])
  expect(await former([partsNow()[0]!])).toEqual([{ _id: farm.field, share: expect.closeTo(0.4, 2) as number }])
  expect(await former(partsNow())).toEqual([{ _id: farm.field, share: expect.closeTo(1, 6) as number }])
})

test('works from before a division stay what they were for each part, whatever is put right on one of them', async () => {
  const farm = await farmOf('soused', overWinter)
  await divide(farm, farm.field, [15, 15.0035], [15.0035, 15.01])
  const parts = Fields.find({ previous_field_id: farm.field }, { sort: { size: 1 } }).map(({ _id }) => _id)
  // The report for chosen fields alone. The one fertilizing in 2026 was on 10 April, before the
  // division, so a part shows its share of a work that was entered for the whole field.
  const spread = async (fieldIds: string[]) => {
    const year = { from: new Date('2026-01-01T00:00'), to: new Date('2026-12-31T23:59') }
    const asked = { season: 2026, fieldIds, ...year }
    const rows = await farm.jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
    return rows.flatMap(({ activities }) => activities.map(work => are(work.coveredAreaHa)))
  }
  const books = () => Promise.all([[parts[0]!], [parts[1]!], parts].map(spread))
  const before = await books()
  // 0.0035 degrees are 8.54 ha, the rest 15.86. Asked for together, the parts give the 24.4 ha of
  // the work, not more and not less.
  expect(before).toEqual([[8.54], [15.86], [24.4]])
  // The first part is measured anew, at 6.1 and then at 7.32 ha. That corrects its size for today,
  // but the spring work was shared out by the border as it was drawn then, so all three answers
  // stay.
  for (const east of [15.0025, 15.003]) {
    await farm.jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id: parts[0], polygon: strip(15, east) })
    expect(await books()).toEqual(before)
  }
  // Now the first part becomes two fields itself. The neighbour's share of the earlier work must
  // not grow or shrink by that.
  await divide(farm, parts[0]!, [15, 15.001], [15.001, 15.003])
  expect(await spread([parts[1]!])).toEqual(before[1])
})

test.each([
  ['stands on a part of its field', 10, '2026-09-25'],
  ['is to be sown on a part of its field', 10, '2027-03-10'],
  // it goes on to that part alone, which has 7.32 ha
  ['is to be sown on a little more than one of the parts', 7.36, '2027-03-10'],
  ['is to be sown on a tenth less than one of the parts', 6.5, '2027-03-10'],
])('a crop that %s has as much of it again when a division is taken back', async (what, covered_area, sown) => {
  const farm = await farmOf(`cast${what.length}`, overWinter)
  const rye = farm.as(() => FieldCrops.findOne({ land_area_id: farm.field, crop_id: 'rye' })!)
  // The rye gets a part of the field and a day of sowing before or after the division. A crop
  // already sown and one still ahead are passed on in different situations, but both have to
  // return with the same hectares.
  FieldCrops.update(rye._id, { $set: { covered_area, valid_from: new Date(`${sown}T00:00`) } })
  const before = await seasonOf(farm, 2027)
  expect(before.crops).toEqual([`rye ${covered_area}`])
  // The parts have 7.32 and 17.08 ha. A crop of 7.36 is 0.04 ha more than the smaller one, and one
  // of 6.5 is about a tenth less, so rounding to the size of that part on the way would show in
  // the result.
  await divide(farm, farm.field, [15, 15.003], [15.003, 15.01])
  await takeBack(farm)
  expect(await seasonOf(farm, 2027)).toEqual(before)
})

test('a group has the same half of a field again when a division is taken back', async () => {
  const farm = await farmOf('pulka', overWinter)
  const land_areas = [{ land_area_id: farm.field, covered_area: size / 2 }]
  await farm.jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  // The hectares are compared without rounding. The 12.2 ha go through two divisions here, and
  // small errors from measured parts would otherwise stay in the group.
  const had = () => FieldsGroups.findOne({ user_id: farm.jana.userId })!.land_areas.map(member => member.covered_area)
  const before = had()
  await divide(farm, farm.field, [15, 15.005], [15.005, 15.01])
  const part = Fields.findOne({ previous_field_id: farm.field })!
  // One half is divided again into two quarters. They are taken back first and the half is
  // reopened, and only then does the whole field follow.
  await divide(farm, part._id, [15, 15.0025], [15.0025, 15.005])
  for (const { _id } of Fields.find({ previous_field_id: part._id }).fetch())
    await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
  await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id: part._id, valid_from: part.valid_from })
  await takeBack(farm)
  expect(had()).toEqual(before)
})

/** Rye on three fifths of the field and rape beside it, as after two fields were joined; wheat and barley in the year after. */
async function sideBySide(name: string) {
  const farm = await farmOf(name, overWinter)
  // Three fifths and two fifths of 24.4 ha: 14.64 and 9.76. Strips from 15 to 15.006 and from
  // there to 15.01 have the same hectares, so a border can be drawn exactly where the crops meet.
  const [most, rest] = [size * 0.6, size * 0.4]
  const rye = farm.as(() => FieldCrops.findOne({ land_area_id: farm.field, crop_id: 'rye' })!)
  // The rye of overWinter covered the whole field. It gives way to the rape, so that the two fill
  // the field together without overlapping.
  FieldCrops.update(rye._id, { $set: { covered_area: most } })
  // For the harvest of 2028 wheat has as much as the rye before it and barley as much as the rape.
  // Nothing but these hectares tells which crop follows which.
  farm.as(() => {
    for (const [crop_id, covered_area, from, to] of [
      ['rape', rest, '2026-09-01', '2027-07-20'],
      ['wheat', most, '2027-10-01', '2028-08-01'],
      ['barley', rest, '2028-03-01', '2028-08-01'],
    ] as const) {
      const valid = { valid_from: new Date(from), valid_to: new Date(to) }
      FieldCrops.insert({ land_area_id: farm.field, crop_id, crop_name: crop_id, covered_area, ...valid })
    }
    const input = { id: 'a', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' }
    const work = (activity_type: string, covered_area: number, more: object) =>
      Activities.insert({
        activity_type,
        from_date: new Date('2026-10-10T08:00'),
        to_date: new Date('2026-10-10T10:00'),
        land_areas: [{ land_area_id: farm.field, covered_area }],
        price: 1000,
        ...more,
      })
    // The fertilizer goes over the whole field and so to both crops, while the spray and the plan
    // have 14.64 ha, which fits the rye alone. That difference is what decides where they go when
    // the field is divided.
    work('fertilizing', size, { inputs: [{ ...input, input_type: 'fertilizer', input_id: 'nitrate' }] })
    work('spraying', most, { inputs: [{ ...input, input_type: 'chemical', input_id: 'spray' }] })
    work('spraying', most, { planned: true, done: false })
  })
  return farm
}
/**
 * The parts of the field in use now, the largest first, with their crops in the order of sowing.
 * ofEach relies on that order when it names them large and small.
 */
const cropsOnParts = ({ field }: Farm) =>
  Fields.find({ previous_field_id: field, archived: null }, { sort: { size: -1 } }).map(({ _id }) =>
    FieldCrops.find({ land_area_id: _id, archived: null }, { sort: { valid_from: 1 } }).fetch(),
  )
const ofEach = ([large, small]: FieldCrop[][]) => [large, small].map(crops => crops!.map(crop => crop.crop_id))

test('a field that is divided where two crops meet has each on its part, as it was for books, and all again', async () => {
  const farm = await sideBySide('vedle')
  const seasons = () => Promise.all([2025, 2026, 2027, 2028].map(year => seasonOf(farm, year)))
  // The rows are sorted, as a work on two parts may be listed in another order than one on a whole
  // field. What must agree is their content.
  const books = async () =>
    (await seasons()).map(({ spread, sprayed, costs }) => [spread, sprayed, costs].map(rows => rows.toSorted()))
  // Rows without works are skipped. Nitrogen is per hectare, so dividing the field must leave it
  // at 27 although the hectares of a row change.
  const nitrogen = async () => {
    const asked = { season: 2026, from: new Date('2026-01-01T00:00'), to: new Date('2026-12-31T23:59') }
    const rows = await farm.jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
    return rows.flatMap(row => (row.activities.length ? `${row.crop} ${Math.round(row.nutrients.N)}` : [])).sort()
  }
  const [before, told, plans] = [await seasons(), await books(), plansOf(farm)]
  const fed = await nitrogen()
  // Rape appears twice: fertilized in April for the harvest of 2026, and in October as the rape
  // for 2027 beside the rye. The amount is 27 % of 100 kg/ha in the three cases.
  expect(fed).toEqual(['rape 27', 'rape 27', 'rye 27'])
  expect(told[1]![0]).toEqual(['rape 24.4 of 24.4', 'rape 9.76 of 9.76', 'rye 14.64 of 14.64'])
  // The cut lies where 14.64 ha end, so a part should take one crop and not a share of both. The
  // wheat follows the rye and the barley the rape.
  await divide(farm, farm.field, [15, 15.006], [15.006, 15.01])
  // what was to be sprayed is the rye
  expect(plansOf(farm)).toContainEqual([[null, expect.closeTo(14.64, 1)]])
  expect(ofEach(cropsOnParts(farm))).toEqual([
    ['rye', 'wheat'],
    ['rape', 'barley'],
  ])
  expect(await books()).toEqual(told)
  expect(await nitrogen()).toEqual(fed)
  const crops = (await seasons()).map(season => season.crops)
  // These are the seasons of 2027 and 2028. The measured part is slightly larger than three fifths
  // of the entered size, hence 14.65 in place of 14.64.
  expect(crops.slice(2)).toEqual([
    ['rape 9.76', 'rye 14.65'],
    ['barley 9.76', 'wheat 14.65'],
  ])
  later()
  await takeBack(farm)
  expect(await seasons()).toEqual(before)
  expect(plansOf(farm)).toEqual(plans)
})

test('crops that have all of their field together still do when it is measured anew', async () => {
  const farm = await sideBySide('mereno')
  // The field is measured as 0.009 degrees wide, about 21.97 ha. The crops keep their three fifths
  // and two fifths, 13.18 and 8.79, where fixed hectares would exceed the field.
  await farm.jana.call('Orvana_Fields_UpdateFieldGeometryPath', { _id: farm.field, polygon: strip(15, 15.009) })
  expect((await seasonOf(farm, 2027)).crops).toEqual(['rape 8.79', 'rye 13.18'])
})

test('a border that is drawn after a division in the list tells what each part had before', async () => {
  const farm = await farmOf('mez', overWinter)
  farm.as(() =>
    Activities.insert({
      activity_type: 'tilling',
      from_date: new Date('2026-10-10T08:00'),
      to_date: new Date('2026-10-10T10:00'),
      land_areas: [{ land_area_id: farm.field, covered_area: size }],
    }),
  )
  const before = await seasonOf(farm, 2026)
  const { code, square, fields } = await onBlock(farm)
  // Typed as 16 and 8.4 ha, without a border. Until one is drawn, the October tilling can be
  // shared out by these figures alone.
  const parts = [{ ...fields[0], size: 16 }, { name: 'Nové', size: 8.4 }] // prettier-ignore
  const asked = { code, square, before: { fields }, validIn: new Date(), fields: parts }
  await farm.jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', asked)
  const tilled = async () => (await seasonOf(farm, 2026)).worked.filter(row => row.startsWith('rye')).sort()
  expect(await tilled()).toEqual(['rye 16 of 16', 'rye 8.4 of 8.4'])
  later()
  const part = Fields.findOne({ name: 'Nové', user_id: farm.jana.userId })!
  // The border puts the parts at 14.64 and 9.76 ha. The tilling was done before the division, so
  // its shares follow the border and are no longer 16 and 8.4; the cost for a crop stays as it
  // was.
  await farm.jana.call('Orvana_Fields_DrawBorder', part._id, [strip(15, 15.006), strip(15.006, 15.01)])
  expect(await tilled()).toEqual(['rye 14.64 of 14.64', 'rye 9.76 of 9.76'])
  expect((await seasonOf(farm, 2026)).costs).toEqual(before.costs)
})

test.each([
  { when: 'at once', began: 0, drawn: 0, beside: 6.72 },
  { when: 'when these were divided long ago', began: 30, drawn: 0, beside: 6.4 },
  { when: 'long afterwards', began: 0, drawn: 30, beside: 6.4 },
])(
  'a border that is drawn after two parts gave land to a third one holds for both when they are back: $when',
  async ({ when, began, drawn, beside }) => {
    const pass = (days: number) => vi.setSystemTime(Date.now() + days * 86_400_000)
    const farm = await farmOf(`hranice${when.length}`, overWinter)
    const land_areas = [{ land_area_id: farm.field, covered_area: size }]
    const times = { from_date: new Date('2026-10-10T08:00'), to_date: new Date('2026-10-10T10:00') }
    farm.as(() => Activities.insert({ activity_type: 'tilling', ...times, land_areas }))
    const before = await seasonOf(farm, 2026)
    // Three parts from one field: 10, 8 and 6.4 ha. The last one, Vedle, takes no part in the
    // giving that follows, and it is the one that the border is drawn for.
    await saveList(farm, ([whole]) => [
      { ...whole, size: 10 },
      { name: 'Druhé', size: 8 },
      { name: 'Vedle', size: 6.4 },
    ])
    // Thirty days pass here in one case and before the drawing in another. In both the border
    // comes long after the division, and the October tilling keeps the typed 6.4 ha; drawn at once
    // it is told with 6.72.
    pass(began)
    const onFarm = () => farm.as(() => Fields.find(landSince(new Date())).fetch())
    const givers = onFarm().filter(({ name }) => name !== 'Vedle')
    // The two givers lose 2 ha each, which make the new field of 4 ha. They are kept in givers as
    // they were before, so that they can be reopened with their own first day.
    await saveList(farm, parts => [
      ...parts.map(part => (part.name === 'Vedle' ? part : { ...part, size: part.size - 2 })),
      { name: 'Třetí', size: 4 },
    ])
    pass(drawn)
    const { _id: kept } = onFarm().find(({ name }) => name === 'Vedle')!
    await farm.jana.call('Orvana_Fields_DrawBorder', kept, [strip(15, 15.0062), strip(15.0062, 15.01)])
    later()
    const { worked, costs } = await seasonOf(farm, 2026)
    expect(worked).toContain(`rye ${beside} of ${beside}`)
    expect(costs).toEqual(before.costs)

    // Vedle stays while its neighbours are replaced by the two givers. The border has to hold for
    // these as well, though it was drawn when they were out of use.
    for (const { _id } of onFarm()) if (_id !== kept) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
    for (const { _id, valid_from } of givers)
      await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
    // Without a comparer sort goes by text, so 10.26 comes before 6.72. The three make 24.4 ha
    // again: the givers haven't gone back to the typed 10 and 8 beside a Vedle that was drawn
    // larger.
    expect(onFarm().map(field => are(field.size)).sort()).toEqual([10.26, 6.72, 7.42]) // prettier-ignore
    expect((await seasonOf(farm, 2026)).costs).toEqual(before.costs)
  },
)

/** U Mlýna with barley and Za Humny with wheat, drawn beside one another on one block, and what the farm says of them. */
async function neighbours(name: string) {
  // No crops from farmOf, though its works are there. The first field is then cut down to the
  // western strip and a second one put beside it on the same block, 9.76 and 14.64 ha.
  const farm = await farmOf(name, [])
  const { jana, as, field } = farm
  const { land_area } = Fields.findOne(field)!
  const [west, east] = [
    { polygon: strip(15, 15.004), size: 9.76 },
    { polygon: strip(15.004, 15.01), size: 14.64 },
  ]
  Fields.update(field, { $set: { name: 'U Mlýna', ...west } })
  const other = as(() => Fields.insert({ name: 'Za Humny', valid_from, land_area, ...east, can_update: true }))
  // Both crops are sown five weeks before the clock's day and harvested in August, so it is the
  // season of 2027 that tells whose hectares went where.
  const sown = { valid_from: new Date('2026-09-10T00:00'), valid_to: new Date('2027-08-10T23:59') }
  as(() => {
    FieldCrops.insert({ land_area_id: field, crop_id: 'barley', crop_name: 'barley', ...sown })
    FieldCrops.insert({ land_area_id: other, crop_id: 'wheat', crop_name: 'wheat', ...sown })
  })
  // Sorted by name, which the tests build on: a new Klín comes before U Mlýna and Za Humny, so it
  // is the first of three, and with no new field U Mlýna is.
  const onFarm = () => as(() => Fields.find(landSince(new Date()), { sort: { name: 1 } }).fetch())
  // Removes what has the land now before the first of the two is reopened. In between the farm has
  // nothing on this block, and the second field comes back beside one that is there already.
  const takeAllBack = async () => {
    for (const { _id } of onFarm()) await jana.call('Orvana_Fields_ArchiveField', { _id })
    for (const _id of [field, other]) await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  }
  return { farm, onFarm, takeAllBack }
}
/**
 * Changes the crop of an existing entry as somebody would who corrects a mistake: the same _id
 * with another crop, nothing else. The hectares and days have to be kept by the server.
 */
const putRight = async (farm: Farm, field: Field, from: string, to: string) => {
  const { _id } = FieldCrops.findOne({ land_area_id: field._id, crop_id: from, archived: null })!
  await farm.jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, crop_id: to })
}

/**
 * Expects the new field as the first of the list. The three strips have 8.54, 4.88 and 10.98 ha,
 * and the middle one is for the field that was entered with 5.
 */
const drawBorders = ({ jana }: Farm, [made]: Field[]) =>
  jana.call('Orvana_Fields_DrawBorder', made!._id, [strip(15, 15.0035), strip(15.0035, 15.0055), strip(15.0055, 15.01)])

test.each<[what: string, crops: string[], change: (farm: Farm, fields: Field[]) => unknown, corrected?: number]>([
  ['nothing else was said', ['barley 9.76', 'wheat 14.64'], () => undefined],
  ['a border was drawn', ['barley 9.76', 'wheat 14.64'], drawBorders],
  ['a border was drawn, and one had been put right', ['barley 9.3', 'wheat 14.64'], drawBorders, 9.3],
  [
    'the crop of one was put right',
    ['barley 2', 'rye 7.76', 'wheat 14.64'],
    (farm, [, one]) => putRight(farm, one!, 'barley', 'rye'),
  ],
  [
    'a crop of the new one was put right',
    ['barley 7.76', 'rye 2', 'wheat 14.64'],
    (farm, [made]) => putRight(farm, made!, 'barley', 'rye'),
  ],
  [
    'the new one turned out to have had another crop',
    ['barley 7.76', 'rye 5', 'wheat 11.64'],
    async ({ jana }, [made]) => {
      // The crops passed on to the new field are removed one by one, and then one of its own is
      // entered for the whole 5 ha. Rye so stays on 5 ha, while barley and wheat have what their
      // fields kept: 7.76 and 11.64.
      const land_area_id = made!._id
      for (const { _id } of FieldCrops.find({ land_area_id, archived: null }).fetch())
        await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
      const sown = { valid_from: new Date('2026-09-12T00:00'), valid_to: new Date('2027-08-10T23:59') }
      await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_area_id, crop_id: 'rye', ...sown })
    },
  ],
])(
  'two drawn fields that gave land to a new one are as they were when that is taken back: %s',
  async (what, crops, change, corrected = 9.76) => {
    const { farm, onFarm, takeAllBack } = await neighbours(`sousede${what.length}`)
    // In one case the size was put right by hand to 9.3 ha although the outline measures 9.76. The
    // drawing of other borders must not replace that figure when the field is back.
    Fields.update(farm.field, { $set: { size: corrected } })
    const state = () => onFarm().map(({ name, size, can_update }) => [name, size, can_update])
    const before = state()
    // U Mlýna gives 2 ha and Za Humny 3, which together are Klín. Corrections made on Klín or on
    // the rest therefore concern 2 or 7.76 ha of the barley.
    await saveList(farm, fields => [
      ...fields.map(each => ({ ...each, size: each.size - (each.name === 'U Mlýna' ? 2 : 3) })),
      { name: 'Klín', size: 5 },
    ])
    // Tilled after the giving, on the 11.64 ha that Za Humny has left. When the field has its
    // 14.64 ha back, the work must not grow with it.
    const { _id, size } = onFarm().find(({ name }) => name === 'Za Humny')!
    const land_areas = [{ land_area_id: _id, covered_area: size! }]
    const tilled = { activity_type: 'tilling', from_date: new Date(), to_date: new Date(), land_areas }
    const work = farm.as(() => Activities.insert(tilled))
    await change(farm, onFarm())
    later()
    await takeAllBack()
    expect(state()).toEqual(before)
    const worked = Activities.findOne(work)!.land_areas!
    expect(worked.map(area => `${Fields.findOne(area.land_area_id)!.name} ${are(area.covered_area)}`)).toEqual([
      'Za Humny 11.64',
    ])
    // What was put right in between holds for the land it was said of: barley on the 2 ha that
    // Klín had, rye on the other 7.76.
    expect((await seasonOf(farm, 2027)).crops).toEqual(crops)
  },
)

test.each([
  { other: 'goes on with less', ends: false },
  { other: 'had been given up', ends: true },
])('a field that gave land to a new one is back without what the other giver had, which $other', async ({ ends }) => {
  const { farm, onFarm } = await neighbours(`sama${ends}`)
  const { jana, field } = farm
  const other = onFarm().find(({ name }) => name === 'Za Humny')!
  const land_areas = [{ land_area_id: other._id, covered_area: other.size }]
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  // Members on archived fields are left out, for a group or plan may still name one that can come
  // back. What is compared is what somebody would see on the fields in use.
  const there = (members: readonly { land_area_id: string; covered_area?: number | undefined }[] = []) =>
    members.flatMap(member => {
      const { name, archived } = Fields.findOne(member.land_area_id)!
      return archived ? [] : `${name} ${are(member.covered_area)}`
    })
  const inGroup = () => there(FieldsGroups.findOne({ user_id: jana.userId })!.land_areas)
  const planned = { planned: true, done: false, from_date: new Date('2027-03-05'), to_date: new Date('2027-03-05') }
  const all = [{ land_area_id: field, covered_area: 9.76 }, ...land_areas]
  // One plan for the first field, one for the second, and one for both. The group has the second
  // field alone, so it must not gain the first one by way of the land that both gave to Klín.
  const plans = [all.slice(0, 1), land_areas, all].map(land_areas =>
    farm.as(() => Activities.insert({ activity_type: 'spraying', ...planned, land_areas })),
  )
  const inPlans = () => plans.map(plan => there(Activities.findOne(plan)!.land_areas))
  // The subscription belongs to the second field. It may not appear on the first one just because
  // the new field descends from both.
  await jana.call('Orvana_Vultus_SubscribeNitrogen', other._id, 80)
  const isAdvised = (_id: string) => jana.call<boolean>('Orvana_Vultus_HasActiveNitrogenSubscription', _id)
  if (ends) {
    // In this case the second field was to end with the day anyway. Its wheat then has no season
    // in 2027 until the field is reopened without an end.
    const valid_to = new Date('2026-10-15T23:59:59.999')
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: other._id, valid_from, valid_to })
  }
  later()
  await saveList(farm, fields => [
    ...fields.map(each => ({ ...each, size: each.size - (each.name === 'U Mlýna' ? 2 : 3) })),
    { name: 'Klín', size: 5 },
  ])
  // Archives what is in use except for one field, then reopens the wanted one. The exception lets
  // the first giver return while the other still has its reduced land.
  const takeBack = async (_id: string, stays: string) => {
    for (const each of onFarm())
      if (each.name !== stays) await jana.call('Orvana_Fields_ArchiveField', { _id: each._id })
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
    later()
  }
  // U Mlýna has its 9.76 ha again and Za Humny remains at 11.64. The 3 ha that Klín had from Za
  // Humny belong to nobody in use now and must not turn up at U Mlýna, neither as wheat nor in a
  // plan.
  await takeBack(field, 'Za Humny')
  expect((await seasonOf(farm, 2027)).crops).toEqual(['barley 9.76', ...(ends ? [] : ['wheat 11.64'])])
  expect(inGroup()).toEqual(['Za Humny 11.64'])
  expect(inPlans()).toEqual([['U Mlýna 9.76'], ['Za Humny 11.64'], ['U Mlýna 9.76', 'Za Humny 11.64']])
  expect(await isAdvised(field)).toBe(false)
  // With the second giver back, the missing 3 ha are on it again, in the season, the group and the
  // plans, and so is the advice.
  await takeBack(other._id, 'U Mlýna')
  expect((await seasonOf(farm, 2027)).crops).toEqual(['barley 9.76', 'wheat 14.64'])
  expect(inGroup()).toEqual(['Za Humny 14.64'])
  expect(inPlans()).toEqual([['U Mlýna 9.76'], ['Za Humny 14.64'], ['U Mlýna 9.76', 'Za Humny 14.64']])
  expect(await Promise.all([field, other._id].map(isAdvised))).toEqual([false, true])
})

type Listed = FieldsOnBlock['fields']
/**
 * 9.76 becomes 6.76 and 14.64 becomes 12.64, so the new field has 3 ha of one and 2 of the other.
 * When borders are drawn it measures 4.88 ha, and the same three to two make 2.93 and 1.95.
 */
const giveToNew = ([one, other]: Listed) => [
  { ...one, size: 6.76 },
  { ...other, size: 12.64 },
  { name: 'Klín', size: 5 },
]
/**
 * The first field takes all 24.4 ha and the other is left out, so what comes of it has 9.76 ha of
 * one and 14.64 of the other.
 */
const join = ([one]: Listed) => [{ ...one, size: 24.4 }]
/**
 * The two orders in which the fields can be reopened. The shares in a case are given in the order
 * of inTurn, whichever field returns first.
 */
const [inTurn, otherFirst] = [['U Mlýna', 'Za Humny'], ['Za Humny', 'U Mlýna']] // prettier-ignore
interface TakenBack {
  what: string
  /**
   * What is saved for the block at first. It gets U Mlýna and Za Humny in this order.
   */
  list: (fields: Listed) => object[]
  /**
   * Names of the first fields in the order in which they are reopened. In the case where one was
   * divided only that one is listed, as the other was never out of use.
   */
  back: string[]
  isDrawn?: boolean
  /** All that had the land goes before the first of them is back. */
  allAtOnce?: boolean
  /** What the fields became for a while, which was taken back before. */
  between?: (fields: Listed) => object[]
  /** Hectares that the new field has of each. */
  of: number[]
}
test.each<TakenBack>([
  { what: 'both gave land to a new one', list: giveToNew, of: [3, 2], back: inTurn },
  { what: 'both gave land to a new one, the other is back first', list: giveToNew, of: [3, 2], back: otherFirst },
  {
    what: 'both gave land to a new one, and all were joined for a while',
    list: giveToNew,
    of: [3, 2],
    back: otherFirst,
    between: join,
  },
  {
    what: 'both gave land to a new one, whose borders were drawn',
    list: giveToNew,
    of: [2.93, 1.95],
    back: inTurn,
    isDrawn: true,
  },
  {
    what: 'both gave land to a new one, and all three went first',
    list: giveToNew,
    of: [3, 2],
    back: inTurn,
    allAtOnce: true,
  },
  {
    what: 'borders of a new one were drawn, and all three went first',
    list: giveToNew,
    of: [2.93, 1.95],
    back: otherFirst,
    isDrawn: true,
    allAtOnce: true,
  },
  { what: 'one got a part of the other', list: ([one]) => [{ ...one, size: 13 }], of: [9.76, 3.24], back: inTurn },
  {
    what: 'one got a part of the other, which is back first',
    // The 13 ha are its own 9.76 and 3.24 of the other field, which is no longer in the list. Of
    // that one most of the land is gone with it.
    list: ([one]) => [{ ...one, size: 13 }],
    of: [9.76, 3.24],
    back: otherFirst,
    allAtOnce: true,
  },
  { what: 'both were joined', list: join, of: [9.76, 14.64], back: inTurn },
  {
    what: 'both were joined, the other is back first',
    list: join,
    of: [9.76, 14.64],
    back: otherFirst,
    allAtOnce: true,
  },
  {
    what: 'both were joined, and that was divided for a while',
    list: join,
    of: [9.76, 14.64],
    back: inTurn,
    // The joined field is divided again, 10 and 14.4 ha, at another border than the first one.
    // That detour is undone before the fields return, so it must not affect their shares.
    between: ([one]) => [
      { ...one, size: 10 },
      { name: 'Druhé', size: 14.4 },
    ],
  },
  {
    what: 'one was divided',
    // 9.76 ha become 5 and 4.76, while the other field stays as listed. The new field has land of
    // one alone, so works on it have to return to a single field.
    list: ([one, other]) => [{ ...one, size: 5 }, { name: 'Klín', size: 4.76 }, other!],
    of: [4.76],
    back: inTurn.slice(0, 1),
  },
])(
  'groups, plans and works have as much as before of each of two fields that are back one after the other: $what',
  async ({ what, list, back, of, isDrawn, allAtOnce, between }) => {
    // Signs other than letters, digits and underscores are dropped, as the text becomes part of a
    // login and of the block's code.
    const { farm, onFarm } = await neighbours(`hony.${what.replace(/\W/g, '')}`)
    const { jana, as } = farm
    const fields = onFarm()
    const all = fields.map(({ _id, size }) => ({ land_area_id: _id, covered_area: size! }))
    const [one, other] = all as [(typeof all)[0], (typeof all)[0]]
    const work = (land_areas: typeof all, more: Partial<Activity> = {}) =>
      as(() =>
        Activities.insert({
          activity_type: 'tilling',
          from_date: new Date(),
          to_date: new Date(),
          land_areas,
          ...more,
        }),
      )
    const planned = { planned: true, done: false, from_date: new Date('2027-03-05'), to_date: new Date('2027-03-05') }
    // Parts of the fields, 6 of 9.76 and 3 of 14.64 ha. Whole fields could be restored by their
    // size, these need the hectares that were entered.
    const some = [
      { ...one, covered_area: 6 },
      { ...other, covered_area: 3 },
    ]
    // Five kinds of land: one field, the other, both, a part of one, and parts of both. Each gets
    // a group, a plan that will be entered as done, a further plan, and a work of today.
    const land = [[one], [other], all, some.slice(0, 1), some]
    for (const [i, land_areas] of land.entries())
      await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: `Hon ${i}`, land_areas })
    // Plans for March that are marked as done later in the test. The copies in opened are taken
    // before the land changes, like a form that has been open since then.
    const doneBefore = land.map(land_areas => work(land_areas, planned))
    // a phone has seen them before
    const opened = doneBefore.map(_id => Activities.findOne(_id)!)
    const works = [...doneBefore, ...land.flatMap(land_areas => [work(land_areas, planned), work(land_areas)])]
    const there = (members: readonly { land_area_id: string; covered_area?: number | undefined }[] = []) =>
      members.map(member => `${Fields.findOne(member.land_area_id)!.name} ${are(member.covered_area)}`)
    // Groups by name and then the works, in a fixed order. Lists can so be compared by position
    // before and after.
    const lists = () => [
      ...FieldsGroups.find({ user_id: jana.userId }, { sort: { name: 1 } }).map(group => group.land_areas),
      ...works.map(_id => Activities.findOne(_id)!.land_areas!),
    ]
    const state = () => lists().map(list => there(list).sort())
    // For a single field, what each group and work has on it. With that a field can be checked as
    // soon as it is back, while the other one is still missing.
    const onField = (_id: string) => lists().map(areas => there(areas.filter(area => area.land_area_id === _id)))
    const before = state()
    const ofEach = new Map(fields.map(({ _id }) => [_id, onField(_id)]))
    later()
    await saveList(farm, list)
    // The drawing gives the new field 4.88 ha in place of 5. What the givers had before stays as
    // entered.
    if (isDrawn) {
      const { _id } = onFarm().find(({ name }) => name === 'Klín')!
      const parts = [strip(15, 15.0035), strip(15.0035, 15.0055), strip(15.0055, 15.01)]
      await jana.call('Orvana_Fields_DrawBorder', _id, parts)
      later()
    }
    // The fields reached so far are remembered, replaced by the passing change, and then reopened
    // with their own first days. From here on the test goes on as if that had not happened.
    if (between) {
      const parts = onFarm()
      await saveList(farm, between)
      for (const { _id } of onFarm()) await jana.call('Orvana_Fields_ArchiveField', { _id })
      for (const part of parts)
        await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: part._id, valid_from: part.valid_from })
      later()
    }
    // somebody writes it down only now, puts its day right, and takes it back
    const onLand = (areas: Activity['land_areas']) =>
      areas!.map(area => `${area.land_area_id} ${are(area.covered_area)}`).sort()
    // The day before the change, the day itself and the one after; months count from 0, so 9 is
    // October. On the 14th the former fields were still there, from the 15th the new ones.
    const [then, onDay, now] = [14, 15, 16].map(day => new Date(2026, 9, day, 8)) as [Date, Date, Date]
    for (const [i, _id] of doneBefore.entries()) {
      // Sends the changed values with what they were in the opened copy. For the first change that
      // copy is the old one from before the land changed; later ones read the work as it is now.
      const change = async (more: Partial<Activity>, opened = Activities.findOne(_id)!) => {
        const before = only(opened, Object.keys(more))
        await jana.call('Kelmora_Activities_SubmitActivity', { _id, ...more, before, opened })
        return onLand(Activities.findOne(_id)!.land_areas)
      }
      const planned = onLand(Activities.findOne(_id)!.land_areas)
      // Done on the 14th, the work goes back to the fields that it was planned for, since these
      // had the land on that day. On the 15th and 16th it is on the new ones, and undone it is a
      // plan for March there again.
      expect(await change({ done: true, from_date: then, to_date: then }, opened[i])).toEqual(onLand(land[i]))
      for (const day of [onDay, now]) expect(await change({ from_date: day, to_date: day })).toEqual(planned)
      expect(await change({ from_date: then, to_date: then })).toEqual(onLand(land[i]))
      expect(await change({ done: false })).toEqual(planned)
    }
    const made = onFarm()
    // The new field, or where there is none the first of those in use, such as the joined one.
    // What is entered on it has to be shared out among the fields it came from.
    const anew = made.find(({ name }) => name === 'Klín') ?? made[0]!
    const onNew = [{ land_area_id: anew._id, covered_area: anew.size! }]
    const since = [work(onNew), work(onNew, planned)]
    // The same two works once more, but in the archive while the fields return. They can't follow
    // at that time and have to be put right when they are taken out.
    const inArchive = [work(onNew), work(onNew, planned)]
    await jana.call('Kelmora_Activities_ArchiveActivity', { id: inArchive })
    for (const name of back) {
      // Normally just the successor of the same name and the new field go, so the other giver
      // keeps its reduced land for a round. With allAtOnce everything goes before the first field
      // is back. What was archived in an earlier round is skipped.
      for (const { _id, name: called } of made)
        if ((allAtOnce || [name, 'Klín'].includes(called!)) && !Fields.findOne(_id)!.archived)
          await jana.call('Orvana_Fields_ArchiveField', { _id })
      const { _id } = fields.find(field => field.name === name)!
      await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
      // Checked after each return, not just at the end: a field must have its full hectares in
      // every group and plan at once, whether or not the other one has come back.
      expect(onField(_id)).toEqual(ofEach.get(_id))
      const share = `${name} ${of[inTurn.indexOf(name)]}`
      // Works that were entered on the new field give this one its share already, for example 3 of
      // 5 ha to U Mlýna.
      for (const made of since) expect(there(Activities.findOne(made)!.land_areas)).toContain(share)
      later()
    }
    expect(state()).toEqual(before)
    const shared = of.map((hectares, i) => `${inTurn[i]} ${hectares}`)
    // Both fields are back by now, so works that return from the archive have to be shared out in
    // the same way as those that were never in it.
    await jana.call('Kelmora_Activities_ArchiveActivity', { id: inArchive, returnFromArchive: true })
    for (const _id of [...since, ...inArchive])
      expect(there(Activities.findOne(_id)!.land_areas).sort()).toEqual(shared)
  },
)

test.each([
  { when: 'on the same day', days: 0 },
  { when: 'later', days: 3 },
])(
  'a field whose land two others take $when leaves them its plans, groups and crops, until all is taken back',
  async ({ days }) => {
    const { farm, onFarm, takeAllBack } = await neighbours(`rozebrane${days}`)
    const { jana, as } = farm
    const first = await seasonOf(farm, 2027)
    // With -1 the two fields give 2 and 3 ha, with 1 they get them back. The same function so
    // makes the new field possible and takes it apart.
    const give = (fields: FieldsOnBlock['fields'], sign: number) =>
      fields.map(each => ({ ...each, size: each.size + sign * (each.name === 'U Mlýna' ? 2 : 3) }))
    await saveList(farm, fields => [...give(fields, -1), { name: 'Klín', size: 5 }])
    const former = onFarm()
    const land_areas = former.map(({ _id, size }) => ({ land_area_id: _id, covered_area: size! }))
    const planned = { planned: true, done: false, from_date: new Date('2027-03-05'), to_date: new Date('2027-03-05') }
    // The plan and the group are entered on all three fields: 7.76, 11.64 and 5 ha. When Klín
    // goes, its 5 ha have to move to the other two by what each takes.
    const plan = as(() => Activities.insert({ activity_type: 'spraying', ...planned, land_areas }))
    await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
    const members = (list: readonly { land_area_id: string; covered_area?: number | undefined }[] = []) =>
      list.map(({ land_area_id, covered_area }) => `${Fields.findOne(land_area_id)!.name} ${are(covered_area)}`).sort()
    const inPlan = () => members(Activities.findOne(plan)?.land_areas)
    const inGroup = () => members(FieldsGroups.findOne({ user_id: jana.userId })?.land_areas)
    const before = [inPlan(), inGroup(), await seasonOf(farm, 2027)]

    vi.setSystemTime(Date.now() + days * 86_400_000)
    // Klín is left out and its land goes 2 and 3 ha to its neighbours, which makes 9.76 and 14.64.
    // A plan that lost Klín's hectares would show 7.76 and 11.64.
    await saveList(farm, fields => give(fields.filter(({ name }) => name !== 'Klín'), 1)) // prettier-ignore
    const each = ['U Mlýna 9.76', 'Za Humny 14.64']
    expect([inPlan(), inGroup()]).toEqual([each, each])
    expect((await seasonOf(farm, 2027)).crops).toEqual(first.crops)

    // Undoes the second list alone: the three fields are there again with the plan and group that
    // were entered for them.
    for (const { _id } of onFarm()) await jana.call('Orvana_Fields_ArchiveField', { _id })
    for (const { _id, valid_from } of former) await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
    expect([inPlan(), inGroup(), await seasonOf(farm, 2027)]).toEqual(before)
    later()
    // Now the first list is undone as well. The plan and the group were entered after it, so they
    // have to be carried back to two fields that they never named.
    await takeAllBack()
    expect([inPlan(), inGroup()]).toEqual([each, each])
    expect((await seasonOf(farm, 2027)).crops).toEqual(first.crops)
  },
)

test.each<{ what: string; first?: number[]; left: Record<string, number>; gone?: string; back: string[] }>([
  {
    what: 'the new one was removed, and the other got all of that and 1 ha more',
    left: { 'U Mlýna': 6.76, 'Za Humny': 17.64 },
    back: ['Za Humny', 'Klín', 'U Mlýna'],
  },
  {
    what: 'the new one was removed, and is back first',
    left: { 'U Mlýna': 6.76, 'Za Humny': 17.64 },
    gone: 'Za Humny',
    back: ['Klín', 'Za Humny', 'U Mlýna'],
  },
  {
    what: 'the new one was removed, and had land of one alone',
    first: [4.76, 14.64],
    left: { 'U Mlýna': 3.76, 'Za Humny': 20.64 },
    back: ['Za Humny', 'Klín', 'U Mlýna'],
  },
  {
    what: 'the new one got 2 ha more of one',
    left: { 'U Mlýna': 5.76, 'Za Humny': 11.64, Klín: 7 },
    back: ['Klín', 'U Mlýna'],
  },
  {
    what: 'the new one got 2 ha more of one, which is back first',
    left: { 'U Mlýna': 5.76, 'Za Humny': 11.64, Klín: 7 },
    gone: 'Klín',
    back: ['U Mlýna', 'Klín'],
  },
])(
  'fields that are back one after the other have their crops and groups as before: $what',
  async ({ what, first = [7.76, 11.64], left, gone, back }) => {
    const { farm, onFarm } = await neighbours(`poradi${what.length}`)
    const { jana } = farm
    // A group of its own for each of the two fields, under the field's name. A member that strays
    // to the wrong group is then easy to see.
    for (const { _id, name, size } of onFarm()) {
      const land_areas = [{ land_area_id: _id, covered_area: size }]
      await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name, land_areas })
    }
    later()
    // Normally 2 and 3 ha go to Klín. In the case with 4.76 and 14.64 its 5 ha come from U Mlýna
    // alone.
    await saveList(farm, ([one, other]) => [
      { ...one, size: first[0] },
      { ...other, size: first[1] },
      { name: 'Klín', size: 5 },
    ])
    const fields = onFarm()
    const grown = () =>
      fields.flatMap(({ _id, name, size }) =>
        FieldCrops.find({ land_area_id: _id, archived: null, passed_on: { $ne: true } })
          .map(({ crop_id, covered_area = size }) => `${name}: ${crop_id} ${are(covered_area)}`)
          .sort(),
      )
    const inGroups = () =>
      FieldsGroups.find({ user_id: jana.userId }, { sort: { name: 1 } }).map(({ land_areas }) =>
        land_areas
          .map(({ land_area_id, covered_area }) => `${Fields.findOne(land_area_id)!.name} ${are(covered_area)}`)
          .sort(),
      )
    const before = [grown(), inGroups(), await seasonOf(farm, 2027)]

    // Three days later, on 18 October, comes a second list that holds from that day. The state to
    // be restored is the one between the two lists, not the first one.
    vi.setSystemTime(Date.now() + 3 * 86_400_000)
    const { code, square, fields: listed } = await onBlock(farm)
    const asked = {
      code,
      square,
      before: { fields: listed },
      validIn: new Date(),
      resizedSince: new Date('2026-10-18T00:00'),
    }
    // A field whose name isn't in left is dropped, the others get the hectares given there. In the
    // first case 24.4 ha are 6.76 and 17.64: the other field takes Klín's 5 ha and 1 ha of U
    // Mlýna.
    await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
      ...asked,
      fields: listed.flatMap(field => (left[field.name] ? { ...field, size: left[field.name] } : [])),
    })
    const made = onFarm()
    // Before a field is reopened, its own successor goes, together with the one named in gone,
    // which had some of its land. A field that had already been archived in an earlier round is
    // passed over.
    for (const name of back) {
      later()
      for (const each of made)
        if ([name, gone].includes(each.name) && !Fields.findOne(each._id)!.archived)
          await jana.call('Orvana_Fields_ArchiveField', { _id: each._id })
      const { _id, valid_from } = fields.find(field => field.name === name)!
      await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
    }
    expect([grown(), inGroups(), await seasonOf(farm, 2027)]).toEqual(before)
  },
)

test.each<{ what: string; saved: Record<string, number>[]; between?: string; back: string[] }>([
  {
    what: 'the other one went to a new one, and a crop was planned',
    saved: [{ 'U Mlýna': 7.76, Klín: 16.64 }],
    back: otherFirst,
  },
  {
    what: 'the new one had land of both, twice',
    saved: [
      { 'U Mlýna': 7.76, 'Za Humny': 11.64, Klín: 5 },
      { 'U Mlýna': 3.76, 'Za Humny': 10.64, Klín: 10 },
    ],
    back: inTurn,
  },
  {
    what: 'hectares went there and back, and to two new ones',
    saved: [
      { 'U Mlýna': 13.76, 'Za Humny': 10.64 },
      { 'U Mlýna': 12.76, 'Za Humny': 11.64 },
      { 'U Mlýna': 8.76, 'Za Humny': 8.64, Klín: 1, Nové: 6 },
    ],
    back: inTurn,
  },
  {
    what: 'one of those between was back before',
    saved: [
      { 'U Mlýna': 8.76, 'Za Humny': 15.64 },
      { 'U Mlýna': 10.76, 'Za Humny': 13.64 },
    ],
    between: 'Za Humny',
    back: inTurn,
  },
])(
  'after several lists of a block its first fields have all as before: $what',
  async ({ what, saved, between, back }) => {
    const { farm, onFarm } = await neighbours(`seznamy${what.length}`)
    const { jana, as } = farm
    const first = onFarm()
    // an outline would not bear out more hectares
    Fields.update({ _id: { $in: first.map(({ _id }) => _id) } }, { $unset: { polygon: true } }, { multi: true })
    // A second crop for the first field, harvested in 2028. It isn't sown yet, so it goes along
    // with the land as a plan through all of the lists.
    const rye = { valid_from: new Date('2027-09-10T00:00'), valid_to: new Date('2028-08-10T23:59') }
    as(() => FieldCrops.insert({ land_area_id: farm.field, crop_id: 'rye', crop_name: 'rye', ...rye }))
    const all = first.map(({ _id, size }) => ({ land_area_id: _id, covered_area: size! }))
    // Three kinds of land again: the first field, the second, and both. The group and the plan for
    // both show whether hectares cross over from one field to the other.
    const land = [all.slice(0, 1), all.slice(1), all]
    const spring = new Date('2027-03-05')
    const plan = { activity_type: 'spraying', planned: true, done: false, from_date: spring, to_date: spring }
    const plans = land.map(land_areas => as(() => Activities.insert({ ...plan, land_areas })))
    for (const [i, land_areas] of land.entries())
      await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: `Hon ${i}`, land_areas })
    const there = (areas: readonly { land_area_id: string; covered_area?: number | undefined }[] = []) =>
      areas.map(({ land_area_id, covered_area }) => `${Fields.findOne(land_area_id)!.name} ${are(covered_area)}`).sort()
    const lists = () => [
      ...FieldsGroups.find({ user_id: jana.userId }, { sort: { name: 1 } }).map(group => group.land_areas),
      ...plans.map(_id => Activities.findOne(_id)!.land_areas!),
    ]
    const onField = (_id: string) => lists().map(areas => there(areas.filter(area => area.land_area_id === _id)))
    const state = async () => ({
      crops: await Promise.all([2027, 2028].map(async year => (await seasonOf(farm, year)).crops)),
      lists: lists().map(there),
    })
    const ofEach = new Map(first.map(({ _id }) => [_id, onField(_id)]))
    const before = await state()

    later()
    // Gathers the fields in use after every list, so the same name occurs several times in it, the
    // earliest first.
    const made: Field[] = []
    for (const list of saved) {
      const { code, square, fields } = await onBlock(farm)
      // Names that are already on the block keep their record, others are added without an _id.
      // The day of the change is passed only where nothing new is added, since then it is just
      // hectares that move between fields.
      const known = fields.flatMap(field => (list[field.name] ? { ...field, size: list[field.name] } : []))
      const added = Object.entries(list).filter(([name]) => !fields.some(field => field.name === name))
      await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
        code,
        square,
        before: { fields },
        validIn: new Date(),
        fields: [...known, ...added.map(([name, size]) => ({ name, size }))],
        ...(!added.length && { resizedSince: new Date() }),
      })
      made.push(...onFarm())
      later()
    }
    // Follows everything that the field has become, over several lists, and removes what is still
    // in use. Only then is its land free for it to be opened again.
    const open = async ({ _id, valid_from }: Field) => {
      const since = as(() => relativesOf([Fields.findOne(_id)!], BECAME))
      for (const each of since) if (!each.archived) await jana.call('Orvana_Fields_ArchiveField', { _id: each._id })
      await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
      later()
    }
    // find takes the first of that name, which is Za Humny as it was after the first list, with
    // 15.64 ha. It is a state halfway back, from which the first fields then have to be reached.
    if (between) await open(made.find(({ name }) => name === between)!)
    for (const name of back) {
      const field = first.find(each => each.name === name)!
      await open(field)
      // The field must be complete as soon as it is open, though the other one may still be
      // missing.
      expect(onField(field._id)).toEqual(ofEach.get(field._id))
    }
    expect(await state()).toEqual(before)
  },
)

test('a plan for one field is on that alone again, though its land went to a new one twice and all is taken back at once', async () => {
  const { farm, onFarm, takeAllBack } = await neighbours('dvakrat-novemu')
  const land_areas = [{ land_area_id: farm.field, covered_area: 9.76 }]
  const planned = { planned: true, done: false, from_date: new Date('2027-03-05'), to_date: new Date('2027-03-05') }
  const plan = farm.as(() => Activities.insert({ activity_type: 'spraying', ...planned, land_areas }))
  // Leaves 6.76, 12.64 and 5 ha. The list after it moves 2 more from U Mlýna to Klín, 4.76 and 7,
  // so the plan's 9.76 ha are spread over two fields, by two steps.
  await saveList(farm, giveToNew)
  const { code, square, fields } = await onBlock(farm)
  const former = onFarm()
  const give = { 'U Mlýna': -2, Klín: 2 } as Record<string, number>
  await farm.jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', {
    code,
    square,
    before: { fields },
    validIn: new Date(),
    resizedSince: new Date('2026-10-15T00:00'),
    fields: fields.map(field => ({ ...field, size: field.size + (give[field.name] ?? 0) })),
  })
  later()
  // The fields from between the two lists are removed as well, those that are still in use.
  // takeAllBack then finds the latest ones, removes them and reopens the first two.
  for (const { _id } of former)
    if (!Fields.findOne(_id)!.archived) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
  await takeAllBack()
  const areas = Activities.findOne(plan)!.land_areas!
  // Klín also had land of Za Humny. The plan must not get that one as a second field when Klín's
  // share is traced back.
  expect(areas.map(area => [area.land_area_id, are(area.covered_area)])).toEqual([[farm.field, 9.76]])
})

test('a group keeps nothing on a removed field for one that is back already', async () => {
  const { farm, onFarm } = await neighbours('po-dvou-novych')
  const { jana, field } = farm
  const [one, other] = onFarm()
  const land_areas = [one!, other!].map(({ _id, size }) => ({ land_area_id: _id, covered_area: size }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  // U Mlýna gives 1 ha, while Za Humny is saved as it is and keeps its record. first therefore
  // holds the original Za Humny beside two newer fields.
  await saveList(farm, ([mill, back]) => [{ ...mill, size: 8.76 }, back!, { name: 'Klín', size: 1 }])
  const first = onFarm()
  // Now U Mlýna gives 2 ha more and Za Humny 1, for a new field of 3. Klín isn't named in the
  // table of losses and stays at 1 ha.
  await saveList(farm, fields => [
    ...fields.map(each => ({ ...each, size: each.size - ({ 'U Mlýna': 2, 'Za Humny': 1 }[each.name] ?? 0) })),
    { name: 'Nové', size: 3 },
  ])
  // Spares the original Za Humny, which is to stay once it is back, and skips what is archived
  // already.
  const remove = async (fields: readonly Field[]) => {
    for (const { _id } of fields)
      if (_id !== other!._id && !Fields.findOne(_id)!.archived) await jana.call('Orvana_Fields_ArchiveField', { _id })
  }
  // Za Humny returns first, with its successor and the newest field gone. When U Mlýna follows,
  // the group has to find Za Humny there and not add its hectares again through a removed field.
  await remove(onFarm().filter(({ name }) => name === 'Za Humny' || name === 'Nové'))
  await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: other!._id, valid_from })
  await remove([...onFarm(), ...first])
  await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: field, valid_from })
  const members = FieldsGroups.findOne({ user_id: jana.userId })!.land_areas
  expect(members.map(member => [member.land_area_id, are(member.covered_area)]).sort()).toEqual(
    land_areas.map(({ land_area_id, covered_area }) => [land_area_id, covered_area]).sort(),
  )
})

test('a group has both of its fields again, though one had become another before they were joined', async () => {
  const { farm, onFarm } = await neighbours('prejmenovane')
  const { jana } = farm
  const fields = onFarm()
  const land_areas = fields.map(({ _id, size }) => ({ land_area_id: _id, covered_area: size! }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  later()
  // The second field is replaced by a new one of the same 14.64 ha, and right after that both are
  // joined. Its way back to the group leads over a field that the group didn't name at the start.
  await saveList(farm, ([one, other]) => [one!, { name: 'Nové', size: other!.size }])
  const between = onFarm()
  await saveList(farm, join)
  for (const { _id } of [...onFarm(), ...between])
    if (_id !== farm.field) await jana.call('Orvana_Fields_ArchiveField', { _id })
  // The second field is reopened before the first. The expected members were put together earlier,
  // so turning the list around in place doesn't touch them.
  for (const { _id } of fields.reverse()) {
    later()
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  }
  const members = FieldsGroups.findOne({ user_id: jana.userId })!.land_areas
  expect(members.map(member => [member.land_area_id, are(member.covered_area)]).sort()).toEqual(
    land_areas.map(({ land_area_id, covered_area }) => [land_area_id, covered_area]).sort(),
  )
})

test('a field that joined a group only on the day when it was joined with another is its member alone once that is taken back', async () => {
  const { farm, onFarm } = await neighbours('teprvednes')
  const { jana, as } = farm
  // A field with no block, so the lists saved below don't concern it. It is the member that the
  // group had before that day.
  const luh = as(() => Fields.insert({ name: 'Luh', size: 8, valid_from }))
  const submit = (group: object) => jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', ...group })
  const inGroup = () => {
    const { land_areas } = FieldsGroups.findOne({ user_id: jana.userId })!
    return land_areas.map(each => `${Fields.findOne(each.land_area_id)!.name} ${are(each.covered_area)}`)
  }
  const land_areas = [{ land_area_id: luh, covered_area: 8 }]
  await submit({ land_areas })
  later()
  const { _id } = FieldsGroups.findOne({ user_id: jana.userId })!
  const joining = onFarm().find(({ name }) => name === 'Za Humny')!._id
  // Only 3 of the 14.64 ha join the group, a minute after it was made and on the same day as the
  // joining of the fields.
  await submit({ _id, land_areas: [...land_areas, { land_area_id: joining, covered_area: 3 }] })
  await saveList(farm, join)
  // While the fields are joined, the group has its 3 ha on the joined field. These must go back to
  // Za Humny alone, and not partly to U Mlýna by its share of the land.
  expect(inGroup()).toEqual(['Luh 8', 'U Mlýna 3'])
  for (const made of onFarm()) if (made._id !== luh) await jana.call('Orvana_Fields_ArchiveField', { _id: made._id })
  // Reopens whatever has an end, without naming the two fields. Luh has none and is not touched.
  for (const { _id } of Fields.find({ user_id: jana.userId, valid_to: { $ne: null } }).fetch())
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  expect(inGroup()).toEqual(['Luh 8', 'Za Humny 3'])
})

test.each([
  { what: 'had all of it', then: [9.76] },
  { what: 'had none of it', then: [0] },
  { what: 'had all of it, and half for an hour', then: [9.76, 5] },
])(
  'a group that has 4 ha of a field only since today, and $what, has these again when a division is taken back',
  async ({ then }) => {
    const { farm, onFarm } = await neighbours(`dnes${then.join('.')}`)
    const { jana, field } = farm
    // The group's hectares on the field on a given day, or undefined if it wasn't a member then.
    // Groups keep their former land, and this test is about that history as much as about the
    // present.
    const had = (day: Date) =>
      membersOn(FieldsGroups.findOne({ user_id: jana.userId })!, day).find(each => each.land_area_id === field)
    const other = onFarm().find(({ _id }) => _id !== field)!._id
    // The group is saved once for each figure and ends at 4 ha. With 0 the field is left out of
    // the list. From the second round on the same group is changed, as its _id is found.
    for (const covered_area of [...then, 4]) {
      const { _id } = FieldsGroups.findOne({ user_id: jana.userId }) ?? {}
      const members = [
        ...(covered_area ? [{ land_area_id: field, covered_area }] : []),
        { land_area_id: other, covered_area: 14.64 },
      ]
      await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', {
        ...(_id && { _id }),
        name: 'Hon',
        land_areas: members,
      })
      later()
    }
    const since = new Date('2026-10-15T00:00')
    // 9.76 ha become 4.2 and 5.56, both since this morning, and the other field stays. The
    // division so falls on the same day as the changes of the group.
    await saveList(farm, ([one, ...others]) => [
      { ...one, size: 4.2 },
      { name: 'Klín', size: 5.56, valid_from: since },
      ...others,
    ])
    for (const { _id } of onFarm()) if (_id !== other) await jana.call('Orvana_Fields_ArchiveField', { _id })
    await jana.call('Orvana_Fields_UpdateFieldValidity', { _id: field, valid_from })
    // what it grows since this morning stands on the land that it had then
    expect([since, new Date()].map(day => had(day)?.covered_area)).toEqual([then[0] || undefined, 4])
  },
)

test('who deletes a crop from a part where it never was leaves all of that to the one beside it', async () => {
  const farm = await sideBySide('jinudy')
  const before = await seasonOf(farm, 2026)
  // The cut gives 18.3 and 6.1 ha, but the crops meet at 14.64. Nothing tells which crop lies
  // where, so each part gets a share of both.
  await divide(farm, farm.field, [15, 15.0075], [15.0075, 15.01])
  const parts = cropsOnParts(farm)
  const [both] = ofEach(parts)
  expect(ofEach(parts)).toEqual([both, both])
  // For the larger part first: no rape or barley there, and no rye or wheat on the smaller one.
  // What is deleted from a part goes to the crop beside it, so rye ends with 18.31 ha and rape
  // with 6.1, the full parts.
  const never = [['rape', 'barley'], ['rye', 'wheat']] // prettier-ignore
  for (const [i, crops] of parts.entries())
    for (const { _id, crop_id } of crops)
      if (never[i]!.includes(crop_id)) await farm.jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
  expect((await seasonOf(farm, 2027)).crops).toEqual(['rape 6.1', 'rye 18.31'])
  expect((await seasonOf(farm, 2028)).crops).toEqual(['barley 6.1', 'wheat 18.31'])
  expect((await seasonOf(farm, 2026)).costs).toEqual(before.costs)
})

test.each([
  ['loses a field', 'Orvana_FieldsGroups_SubmitFieldsGroup'],
  ['is deleted', 'Orvana_FieldsGroups_RemoveFieldsGroup'],
])('what a group has grown stays when it %s', async (what, method) => {
  const farm = await farmOf(`skupina${what.length}`, wholeYears, true)
  const land = Fields.find({ user_id: farm.jana.userId }).map(field => field._id)
  // Ids of the fields that have a crop in the season. A crop that lost its group without passing
  // to its fields would vanish from here.
  const planOf = async (season: number) =>
    (await farm.jana.call<{ fieldId: string }[]>('Orvana_CropPlan_OfSeason', land, season)).map(crop => crop.fieldId)
  // The three harvests that are over by the clock's day. The season ahead is looked at apart, as
  // there the change is meant to matter.
  const seasons = () =>
    Promise.all([2024, 2025, 2026].map(async year => [await seasonOf(farm, year), await planOf(year)]))
  const before = await seasons()
  const rest = { name: 'Hon', land_areas: [{ land_area_id: farm.field, covered_area: size }] }
  // The same call data serves both methods: the group is either saved with the first field alone
  // or removed. The expected plan for 2027 is accordingly on that one field or nowhere.
  await farm.jana.call(method, { _id: farm.group, ...(what === 'loses a field' && rest) })
  expect(await seasons()).toEqual(before)
  expect(await planOf(2027)).toEqual(what === 'loses a field' ? [farm.field] : [])
})

test('a group that is deleted leaves its crop as many hectares, though somebody has sown only a part of a field', async () => {
  // The crop covers the 34.4 ha of the group, and a planting of 7 ha is entered on one of its
  // fields. When the crop passes to the fields, it must keep their full size and not shrink to
  // what has been sown so far.
  const farm = await farmOf('dosetec', [['260', '2026-08-20', '2027-08-10']], true)
  const [from_date, to_date] = [new Date('2026-08-22T08:00'), new Date('2026-08-22T10:00')]
  const sown = {
    land_areas: [{ land_area_id: farm.field, covered_area: 7 }],
    inputs: [{ id: 'a', input_type: 'crop' as const, input_id: '260', dose: 1, store_item_id: '-1' }],
  }
  farm.as(() => Activities.insert({ activity_type: 'planting', from_date, to_date, ...sown }))
  const seasons = () => Promise.all([2026, 2027].map(year => seasonOf(farm, year)))
  const before = await seasons()
  await farm.jana.call('Orvana_FieldsGroups_RemoveFieldsGroup', { _id: farm.group })
  expect(await seasons()).toEqual(before)
})

test.each([
  ['a winter crop', overWinter, [2025, 2026], ['rye']],
  ['what stays for years', [['rape', '2024-08-25', '2028-07-20']] as const, [2025, 2026, 2027], []],
])(
  'a group that is deleted in spring leaves %s to its fields, with what was done for it, and takes its plans along',
  async (what, crops, years, planned) => {
    // In March the rape stands and the rye isn't sown yet. The first is left to the fields, the
    // second is still a plan of the group and goes with it; a crop that stays for years counts as
    // standing, so nothing is planned.
    vi.setSystemTime(new Date('2026-03-02T09:00Z'))
    const farm = await farmOf(`jaro${what.length}`, crops, true)
    const seasons = () => Promise.all(years.map(year => seasonOf(farm, year)))
    const before = await seasons()
    expect(plannedCrops({ _id: farm.group! }).map(crop => crop.crop_id)).toEqual(planned)
    await farm.jana.call('Orvana_FieldsGroups_RemoveFieldsGroup', { _id: farm.group })
    expect(await seasons()).toEqual(before)
    // The first field has to name the rape as its own current crop, now that there is no group to
    // ask.
    const { fieldCrop } = await farm.jana.call<{ fieldCrop?: object }>('Orvana_Fields_GetById', farm.field)
    expect(fieldCrop).toMatchObject({ crop_id: 'rape' })
    vi.setSystemTime(new Date('2026-10-15T09:00Z'))
  },
)

test('land that was given up in the season counts there until then, and nobody draws it again from New Year', async () => {
  const farm = await farmOf('odevzdane', overWinter)
  await drawSmaller(farm, '2026-09-01')
  // Sizes of the fields that had land at some time since the given day. From New Year both the
  // former 24.4 ha and the later 12.21 belong to it, from 2 September just the latter.
  const under = (since: string) =>
    farm.as(() => Fields.find(landSince(new Date(since))).map(field => are(field.size))).sort()
  expect(under('2026-01-01')).toEqual([12.21, 24.4])
  expect(under('2026-09-02')).toEqual([12.21])
  await divide(farm, (await onBlock(farm)).fields[0]!._id!, [15, 15.002], [15.002, 15.005])
  // The half was divided today into 4.88 and 7.32 ha, and yet it is no longer listed for 2
  // September: its parts have taken its place in full.
  expect(under('2026-09-02')).toEqual([4.88, 7.32])
})

test.each([
  ['on the day from which it is on its part', undefined],
  ['on an earlier day', '2026-02-10'],
  ['in the autumn before', '2025-09-20'],
])('whoever says that a part was sown with another crop %s says so of its harvest', async (when, sown) => {
  const farm = await farmOf(`oprava${when.length}`, wholeYears)
  const { code, square, fields } = await onBlock(farm)
  // 10 and 12 ha make 22, less than the 24.4 of the harvest. The past is therefore shared by
  // proportion: 24.4 × 10 / 22 is 11.09 and 24.4 × 12 / 22 is 13.31.
  const parts = [{ ...fields[0], size: 10 }, { name: 'Nové', size: 12 }] // prettier-ignore
  const since = { validIn: new Date(), resizedSince: new Date('2026-10-01T00:00') }
  await farm.jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square, ...since, fields: parts })
  expect((await seasonOf(farm, 2026)).crops).toEqual(['rape 24.4'])
  const { _id: land_area_id } = Fields.findOne({ name: 'Nové', user_id: farm.jana.userId })!
  const { _id } = FieldCrops.findOne({ land_area_id, crop_id: 'rape' })!
  // Stays undefined when no day is given, and then the day is left out of the call and the entry
  // keeps its own.
  const valid_from = sown && new Date(`${sown}T00:00`)
  // The entry of the part begins only in October, after the harvest. Naming another crop must
  // reach back to the harvest of 2026 on that part's share, whether or not a day of sowing is
  // given.
  await farm.jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, crop_id: 'rye', ...(valid_from && { valid_from }) })
  expect((await seasonOf(farm, 2026)).crops).toEqual(['rape 11.09', 'rye 13.31'])
})

test('a crop of many years keeps them in a group, though this year it was entered for its field too', async () => {
  const farm = await farmOf('leta-dvakrat', forYears, true)
  // The same wheat once more, for one year and on one of the two fields. These hectares are
  // already part of the group's 34.4.
  const [valid_from, valid_to] = [new Date('2026-01-01T00:00'), new Date('2026-12-31T23:59')]
  farm.as(() =>
    FieldCrops.insert({ land_area_id: farm.field, crop_id: 'wheat', crop_name: 'wheat', valid_from, valid_to }),
  )
  // Cuts off "wheat " and keeps whole hectares, since halving turns 34.4 into 34.41. One number
  // per year also shows that the crop is listed once.
  const seasons = () =>
    Promise.all(YEARS.map(async year => (await seasonOf(farm, year)).crops.map(crop => parseInt(crop.slice(6)))))
  const before = await seasons()
  expect(before).toEqual(YEARS.map(() => [34]))
  await halve(farm)
  expect(await seasons()).toEqual(before)
})

test('a group with half of a field keeps its crop there, though the field has the same one, too', async () => {
  vi.setSystemTime(new Date('2026-05-20T09:00Z'))
  const farm = await farmOf('pul-honu', overWinter, true)
  const { land_areas } = FieldsGroups.findOne(farm.group!)!
  // The group has a half of both fields, 12.2 and 5 ha. The other half of the first one can then
  // have a crop of its own.
  const members = land_areas.map(({ land_area_id, covered_area = 0 }) => ({
    land_area_id,
    covered_area: covered_area / 2,
  }))
  await farm.jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { _id: farm.group, name: 'Hon', land_areas: members })
  // The field's own rape begins five weeks after that of the group and ends with it. Two entries
  // of one crop lie on the same field, and they must not be taken for the same stand.
  const [valid_from, valid_to] = [new Date('2025-09-30T00:00'), new Date('2026-07-20T23:59')]
  const own = { land_area_id: farm.field, crop_id: 'rape', crop_name: 'rape', valid_from, valid_to }
  farm.as(() => FieldCrops.insert(own))
  const books = async () => {
    const { spread, sprayed, costs } = await seasonOf(farm, 2026)
    return { spread, sprayed, costs }
  }
  const before = await books()
  later()
  // Drawn smaller since today, 20 May, after the fertilizing and spraying of the year. Their rows
  // and costs were made with both entries and have to stay.
  await drawSmaller(farm, '2026-05-20')
  expect(await books()).toEqual(before)
})

test.each([
  ['by hand twice', false, []],
  ['by hand and by its group', true, ['rye 34.41']],
])('a crop that was entered %s is deleted once after its field was divided', async (_, inGroup, left) => {
  const farm = await farmOf(`dvakrat${inGroup}`, overWinter, inGroup)
  const [valid_from, valid_to] = [new Date('2026-09-20T00:00'), new Date('2027-08-10T23:59')]
  // In the case without a group the farm has rye on this field already, entered five days apart;
  // with a group it is the group's. Either way the field now has the crop twice.
  farm.as(() => FieldCrops.insert({ land_area_id: farm.field, crop_id: 'rye', crop_name: 'rye', valid_from, valid_to }))
  await halve(farm)
  const crops = async () => (await seasonOf(farm, 2027)).crops
  // The rye counts once: 24.41 ha of the field, or 34.41 with the group's other one.
  expect(await crops()).toEqual([inGroup ? 'rye 34.41' : 'rye 24.41'])
  // After the division one entry of rye must be left on the record of the field, so that a single
  // deletion is enough. With a group its crop remains afterwards, as that was entered for the
  // group.
  const entries = FieldCrops.find({ land_area_id: farm.field, crop_id: 'rye', archived: null }).fetch()
  expect(entries).toHaveLength(1)
  await farm.jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id: entries[0]!._id })
  expect(await crops()).toEqual(left)
})

test.each([
  { how: 'on a part', inGroup: false },
  { how: 'on a part that has become others since', inGroup: false, dividedOn: '2026-04-15' },
  { how: 'on a part that became others after the harvest', inGroup: false, dividedOn: '2026-08-15' },
  { how: 'for a group', inGroup: true },
  { how: 'for a group on a part that has become others since', inGroup: true, dividedOn: '2026-04-15' },
  { how: 'for a group on a part that became others after the harvest', inGroup: true, dividedOn: '2026-08-15' },
])('what has grown $how is on its field when all is taken back', async ({ how, inGroup, dividedOn }) => {
  // The field is divided in autumn 2025 and taken back a year later, so a whole season passes on
  // its parts.
  vi.setSystemTime(new Date('2025-10-10T09:00Z'))
  const farm = await farmOf(how.replaceAll(' ', '-'), [overWinter[0], overWinter[1]], inGroup)
  await halve(farm)
  const parts = Fields.find({ previous_field_id: farm.field }, { sort: { size: 1 } }).map(({ _id }) => _id)
  farm.as(() => {
    const valid = { valid_from: new Date('2025-11-01T00:00'), valid_to: new Date('2026-07-20T00:00') }
    // The rape of 2026 is entered on the smaller part, or for the group that had the field. It
    // never belonged to the original field, which has to get it when all is taken back.
    for (const place of farm.group ? [{ land_areas_group_id: farm.group }] : [{ land_area_id: parts[0]! }])
      FieldCrops.insert({ crop_id: 'rape', crop_name: 'rape', ...valid, ...place })
    Activities.insert({
      activity_type: 'spraying',
      from_date: new Date('2026-03-20T08:00'),
      to_date: new Date('2026-03-20T09:00'),
      land_areas: [{ land_area_id: parts[0]!, covered_area: 5 }],
      inputs: [{ id: 'a', dose: 1, dose_unit: 'l/ha', store_item_id: '-1', input_type: 'chemical', input_id: 'spray' }],
    })
  })
  if (dividedOn) {
    // The part becomes 2.44 and 4.88 ha, either in April with the rape standing or in August after
    // it was harvested. The rape then has to come back over two levels.
    vi.setSystemTime(new Date(`${dividedOn}T09:00Z`))
    await divide(farm, parts[0]!, [15, 15.001], [15.001, 15.003])
  }
  vi.setSystemTime(new Date('2026-10-15T09:00Z'))
  await takeBack(farm)
  const { crops, sprayed } = await seasonOf(farm, 2026)
  // The rape stood on the 7.32 ha of the part, and it keeps these on the whole field. For the
  // group it is the 24.4 ha of the field and 10 of the other.
  expect(crops).toEqual([`rape ${inGroup ? 34.4 : 7.32}`])
  expect(sprayed).toContain(`rape 5 of ${inGroup ? 24.4 : 7.32}`)
})

test('works on parts that were merged are taken apart without a question, though the whole field is there again', async () => {
  const farm = await farmOf('slouceni', [])
  const { jana } = farm
  await halve(farm)
  const parts = farm.as(() => Fields.find(landSince(new Date())).fetch())
  const ids: string[] = []
  // One tilling for each part, at 6 and at 7 in the morning, so that the two can be told apart.
  // They are entered through the server's method, like the merging after them.
  for (const [i, { _id, size }] of parts.entries()) {
    const day = new Date(2026, 9, 15, 6 + i)
    const land_areas = [{ land_area_id: _id, covered_area: size }]
    const work = { activity_type: 'tilling', from_date: day, to_date: day, land_areas }
    ids.push((await jana.call<Activity>('Kelmora_Activities_SubmitActivity', work))._id)
  }
  later()
  await jana.call('Kelmora_Activities_MergeActivities', { ids })
  await takeBack(farm)
  // Returning the first work from the archive undoes the merging. By now the parts are gone, so
  // both works have to appear on the whole field, and both in use.
  await jana.call('Kelmora_Activities_ArchiveActivity', { id: ids[0], returnFromArchive: true })
  const works = Activities.find({ _id: { $in: ids }, archived: null }).fetch()
  expect(works.map(({ land_areas }) => land_areas![0]!.land_area_id)).toEqual([farm.field, farm.field])
})

test.each([
  ['a week later', 7, '2026-09-10', 1],
  ['at once', 0, '2026-09-10', 1],
  ['before they are sown', 7, '2027-03-20', 1],
  ['where the registry has measured less', 7, '2026-09-10', 0.97],
])(
  'a border on the land of a field that both neighbours have got takes none from their own crops: %s',
  async (when, days, sown, measured) => {
    const { farm, onFarm } = await neighbours(`mez${when.length}`)
    const [, { _id: middle, land_area }] = onFarm() as [Field, Field]
    // The three neighbours are 7.32, 9.76 and 7.32 ha wide strips. With 0.97 the entered sizes are
    // less than the outlines measure, so hectares from the border can't simply be taken as they
    // are drawn.
    Fields.update(farm.field, { $set: { polygon: strip(15, 15.003), size: 7.32 * measured } })
    Fields.update(middle, { $set: { polygon: strip(15.003, 15.007), size: 9.76 * measured } })
    farm.as(() => {
      const drawn = { polygon: strip(15.007, 15.01), size: 7.32 * measured, valid_from, land_area }
      const land_area_id = Fields.insert({ name: 'Dolík', ...drawn })
      const valid_to = new Date('2027-08-10T23:59')
      FieldCrops.insert({ land_area_id, crop_id: 'rape', crop_name: 'rape', valid_from, valid_to })
      const fields = { $in: [farm.field, middle, land_area_id] }
      // The three crops begin on the same day, before or after the change of the land, so that
      // none is preferred for its age.
      FieldCrops.update({ land_area_id: fields }, { $set: { valid_from: new Date(`${sown}T00:00`) } }, { multi: true })
    })
    // The middle field is dropped and the others take 4.88 of its 9.76 ha each, which makes 12.2.
    // Where that land lies is not yet said.
    await saveList(farm, fields =>
      fields.filter(({ name }) => name !== 'Za Humny').map(each => ({ ...each, size: 12.2 * measured })),
    )
    vi.setSystemTime(Date.now() + days * 86_400_000)
    // The border lies at 15.0055, so the west has 13.42 ha and the east 10.98. Beyond their own
    // 7.32 ha that leaves 6.1 and 3.66 of the former middle field, and only its wheat may be
    // shared out anew.
    const parts = [strip(15, 15.0055), strip(15.0055, 15.01)]
    await farm.jana.call('Orvana_Fields_DrawBorder', onFarm()[0]!._id, parts)
    // Divided by the measured share, so one set of figures serves all cases. Dolík is first by
    // name and lies in the east: its rape keeps 7.32 ha, and the wheat beside it gets the 3.66.
    const grown = onFarm().map(({ _id: land_area_id }) =>
      FieldCrops.find({ land_area_id, archived: null }).map(
        crop => `${crop.crop_name} ${are(crop.covered_area! / measured)}`,
      ),
    )
    expect(grown.map(crops => crops.sort())).toEqual([
      ['rape 7.32', 'wheat 3.66'],
      ['barley 7.32', 'wheat 6.1'],
    ])
  },
)
