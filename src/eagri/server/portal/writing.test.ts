/*
 * Drives whole updates of a farm's land from a made-up registry and checks which fields, crops,
 * groups, works and reports come out of them. farm() signs up a person and hands back helpers that
 * feed blocks from block() into updateLand or writeBlock and read the results as that person, so
 * the tests share one server but not their land. A typical case loads a first state, lets the
 * farmer or the registry change something, and updates twice with the same blocks, because a
 * repeated load must neither double nor move anything. Constants used in test.each tables must be
 * declared above them, whereas test bodies may use ones from further down, since they run once the
 * module is evaluated.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { Users } from '../../../accounts/data/users.ts'
import '../../../accounts/server/index.ts'
import { Activities, ActivitiesApi } from '../../../activities/data/activities.ts'
import '../../../activities/server/index.ts'
import { cropQuestions, FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { addDays, dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { oturf } from '../../../core/data/geometry/index.ts'
import { round } from '../../../core/data/numbers.ts'
import { Fields, FieldsApi } from '../../../fields/data/fields.ts'
import { FieldsGroups, groupOn } from '../../../fields/data/fieldsGroups.ts'
import { withFormerLand } from '../../../fields/data/lineage.ts'
import { soundOutline, storedHectares } from '../../../fields/data/outlineCheck.ts'
import { blockOn, hectaresOn } from '../../../fields/data/pastLand.ts'
import { alive, currentLand } from '../../../fields/data/validity.ts'
import '../../../fields/server/index.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { ownedWhere } from '../../../platform/data.ts'
import { asUser } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { ActivitiesReportApi } from '../../../reports/data/activitiesOnLand.ts'
import { areasOnDay } from '../../../reports/data/areas.ts'
import { CropsReportApi } from '../../../reports/data/cropSequence.ts'
import { FieldsFertilizersReportApi } from '../../../reports/data/fertilizers.ts'
import { FuelReportPdfApi } from '../../../reports/data/fuelRefund.ts'
import '../../../reports/server/index.ts'
import '../index.ts'
import { EagriLandAreas, EagriLandAreasApi } from '../../data/landBlocks.ts'
import { AppLogs } from '../../data/portal/appLogs.ts'
import type { LostField } from '../../data/portal/leftOut.ts'
import { ring } from '../../testing/ministry.ts'
import { isWithin } from '../landBlocks/landUnder.ts'
import { outlineIn } from '../landBlocks/outlines.ts'
import { type PortalBlock, portalFailure } from './portal.ts'
import { samplePortal } from './samplePortal.ts'
import { updateLand } from './update.ts'
import { type Choices, writeBlock } from './writing.ts'

/**
 * Set in beforeAll, so it can be read only inside hooks and tests. Code that runs while the module
 * is loaded, such as the rows of a test.each table, would still find it undefined.
 */
let server: Awaited<ReturnType<typeof testServer>>
// Starting the server once keeps the many cases affordable. The void makes the hook resolve to
// nothing, as Vitest treats a function returned from beforeAll as its teardown; closing is left to
// afterAll.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

// Calls writeBlock directly, without an update around it. The field starts on 2024-06-15, so the
// crop of 2023 is over before that and must not be written, the one of 2024 overlaps its first
// day, and the one from 2025 on has no end and lies wholly in its time.
test('a field gets the declared crops of its own time alone', async () => {
  const { userId } = await server.person('jana@farma.cz')
  const portal = samplePortal(0)
  const account = { username: 'jana', key: 'klic', subjectId: '1000120022' }
  const [id = ''] = await portal.blockIds(account)
  const block = await portal.block(account, id)
  // Builds a crop as the portal tells it. The last day is spread in only when it is given, so an
  // open crop has no `to` key at all instead of one that holds undefined.
  const crop = (name: string, from: string, to?: string) => ({
    id: name,
    crop: name,
    from: new Date(from),
    ...(to && { to: new Date(to) }),
  })
  const crops = [crop('past', '2023-01-01', '2023-12-31'), crop('present', '2024-01-01', '2024-12-31')]
  asUser(userId, () => {
    // The field exists before the block is written and carries the block's own record as
    // land_area. That ties the two together, so the crops are expected on this field.
    const land = { land_area: block.record, valid_from: new Date('2024-06-15') }
    const land_area_id = Fields.insert({ name: 'Spojené', size: 5, can_update: false, ...land })
    writeBlock({ ...block, crops: [...crops, crop('next', '2025-01-01')] })
    const grown = FieldCrops.find({ land_area_id }).map(({ crop_id }) => crop_id)
    expect(grown.sort()).toEqual(['next', 'present'])
  })
})

/** A strip of land a hundred metres wide for each hectare, from so many metres east on. */
function block(code: string, east: number, hectares: number, said: Partial<PortalBlock['record']> = {}): PortalBlock {
  // The ring takes east, north, width and height, so block('2', 600, 4) covers the metres 600 to
  // 1000 and is 100 high, which is 4 ha. The id is a 9 before the code: the same code in a later
  // load means the same block measured anew, another code means another id. What a case passes in
  // `said` is spread last and replaces any of these values, also the id, the hectares or the
  // outline.
  const record = {
    IDDPB: `9${code}`,
    ZKOD: code,
    CTVEREC: '660-1120',
    VYMERA: hectares.toFixed(2),
    PLATNOSTOD: '2020-01-01',
    UZIVATEL: { IDUZIVATELE: '55', IC: '12345679' },
    GEOMETRIE: `POLYGON (${ring(east, 0, hectares * 100, 100)})`,
    ...said,
  }
  return { record, name: code }
}

/** A farm, and what the registry has told it so far. */
async function farm(mail: string) {
  // The address decides whose land it is. Rows of a test.each therefore build different ones from
  // their title, often from nothing but its length, so a new row needs a title that gives an
  // address no other row has.
  const { userId } = await server.person(mail)
  // Runs work as this farmer. Helpers and tests wrap their queries in it because ownedWhere takes
  // no user as an argument.
  const as = <R>(work: () => R) => asUser(userId, work)
  const account = { username: '', key: '', subjectId: '' }
  return {
    as,
    // Takes the blocks that the registry lists at the moment, and that list is complete: to let a
    // block vanish, a test leaves it out. A block with `fails` stays on the list but can't be
    // read, which is how a broken connection is played.
    update: (
      blocks: (PortalBlock & { fails?: Error })[],
      steps?: Parameters<typeof updateLand>[3],
      choices: Choices = {},
    ) => {
      // The ids keep the order of the given blocks, and several cases depend on that to have a
      // block read before or after its neighbour.
      const ids = blocks.map(({ record }) => record.IDDPB!)
      const portal = {
        ...samplePortal(0),
        blockIds: () => Promise.resolve(ids),
        // Finds the block by the place of its id in the list. Two blocks with one id in the same
        // load would both be answered with the first of them, so a case that needs two blocks must
        // give them different codes or ids.
        block: (_: unknown, id: string) => {
          // `fails` is an invention of these tests, so it is taken off before the block is handed
          // on and never reaches the code that stores records.
          const { fails, ...given } = blocks[ids.indexOf(id)]!
          return fails ? Promise.reject(fails) : Promise.resolve(given)
        },
      }
      // updateLand wants the choices before the steps, while update() has them the other way
      // round. A test that needs only choices passes undefined for the steps.
      return as(() => updateLand(portal, account, choices, steps))
    },
    // Stores a single block without going through the list of ids. Nothing can be found missing
    // this way, which suits blocks of customers and blocks that someone asks for by themselves.
    write: (given: PortalBlock, choices?: Choices) => as(() => writeBlock(given, choices)),
    /** Of a hectare a register tells no more than hundredths. */
    fields: () =>
      as(() =>
        Fields.find(currentLand(), { sort: { name: 1 } }).map(({ name, size = 0 }) => `${name} ${round(size, 2)}`),
      ),
    // Writes to the collection directly and not through a FieldsApi method, so it sets just the
    // given keys. The field is looked up by its name and the update isn't a multi one, so the name
    // should belong to one field when this is called.
    change: (name: string, change: Record<string, unknown>) =>
      as(() => Fields.update(ownedWhere({ name }), { $set: change })),
    /** Hectares of each crop of a year. */
    grown: (season: number) =>
      as(async () => (await cropQuestions.coverages.call({ season })).crops.map(crop => crop.land_area_ha)),
  }
}

/** A crop for each of some fields, from the autumn before a harvest. */
function sow(as: Awaited<ReturnType<typeof farm>>['as'], crops: Record<string, string>, year: number): void {
  // Months count from zero, so sow(as, crops, 2025) gives a crop from 20 September 2024 to 20 July
  // 2025. It therefore stands on 10 March 2025, the day from which many cases let the registry
  // change its blocks, and has to follow the land across that day.
  const times = { valid_from: new Date(year - 1, 8, 20), valid_to: new Date(year, 6, 20) }
  for (const [name, crop_id] of Object.entries(crops))
    as(() => {
      // Fields are found by name at this moment, so sowing must come after the first load and
      // before a rename. A name that isn't there throws here and doesn't leave a crop without
      // land.
      const land_area_id = Fields.findOne(ownedWhere({ name }))!._id
      FieldCrops.insert({ ...times, land_area_id, crop_id, crop_name: crop_id })
    })
}

// Block 1 of 6 ha falls into 1/1 and 1/2 while block 2 stays. Until the farmer acts, the update
// may only report field 1 as lost and must leave it whole; once he has ended it, its land goes on
// in two fields of 3 ha.
test('land whose blocks are numbered anew stays one field until the farmer ends it', async () => {
  const { as, update, fields, change } = await farm('deleni@farma.cz')
  await update([block('1', 0, 6), block('2', 1000, 4)])
  const divided = [block('1/1', 0, 3), block('1/2', 300, 3), block('2', 1000, 4)]
  const before = ['1 6', '2 4']
  // The second round is the real check of this step: what was merely reported must be reported
  // again in the same way, and no part may have been made in the meantime.
  for (let again = 0; again < 2; again++) {
    expect(await update(divided)).toMatchObject({ lost: [{ name: '1', hectares: 6 }] })
    expect(fields()).toEqual(before)
  }
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  // 1e9 milliseconds are about eleven and a half days. The wheat thus begins well before the field
  // ends a second ago, and it has no last day of its own, so it still stands when the parts take
  // over.
  const wheat = { crop_id: '105', crop_name: 'Pšenice', valid_from: new Date(Date.now() - 1e9) }
  as(() => FieldCrops.insert({ ...wheat, land_area_id: _id }))
  const valid_to = new Date(Date.now() - 1000)
  change('1', { valid_to })
  const declared = { id: 'x', crop: '105', from: wheat.valid_from }
  const [first, ...others] = divided
  // The first part now also has the same wheat declared by the registry. In the results a part is
  // called by the name of the former field and its new code, so '1 1/1 3' reads as field "1 1/1"
  // with 3 ha.
  for (let again = 0; again < 2; again++) {
    expect(await update([{ ...first!, crops: [declared] }, ...others])).not.toHaveProperty('lost')
    expect(fields()).toEqual(['1 1/1 3', '1 1/2 3', '2 4'])
    // what was sown goes on there, and is told once
    const parts = as(() => Fields.find(ownedWhere({ previous_field_id: _id })).map(part => part._id))
    // Only crops that aren't archived are counted. Sorted ids equal to the sorted parts mean
    // exactly one crop on each: the one carried over from the old field and the declared one don't
    // stand side by side.
    const grown = as(() => FieldCrops.find({ land_area_id: { $in: parts }, archived: null }).fetch())
    expect(grown.map(({ land_area_id }) => land_area_id).sort()).toEqual(parts.sort())
  }
})

// The farmer may pick another last day than the one he was told. The parts begin on 10 March 2025,
// so the three days leave no gap, one of four days, and one of more than two months, and still the
// parts must be recognised as successors of the field.
test.each([
  ['the day before', '2025-03-09'],
  ['some days before', '2025-03-05'],
  ['at the end of the year', '2024-12-31'],
])('a field that the farmer ends %s its block was divided passes on its name and crop', async (when, day) => {
  const { as, update, fields, change, grown } = await farm(`${when.length}.ukonceno@farma.cz`)
  await update([block('1', 0, 8)])
  const { _id: land_area_id } = as(() => Fields.findOne(ownedWhere()))!
  const barley = { crop_id: '105', crop_name: 'Ječmen', valid_from: new Date('2024-09-20') }
  as(() => FieldCrops.insert({ ...barley, land_area_id }))
  // Inside this test the name stands for an object to pass as `said`, and hides the function
  // since() that is declared further down.
  const since = { PLATNOSTOD: '2025-03-10' }
  // one of the parts was measured once more, or made of another one, long since
  const divided = [block('1/1', 0, 5, since), block('1/2', 500, 3, { PLATNOSTOD: '2026-04-10' })]
  // The parts are dated 2025-03-10 and 2026-04-10. The earlier date counts, so the last day that
  // is told is 2025-03-09; taking the later one would let the old field overlap the first part for
  // more than a year.
  expect(await update(divided)).toMatchObject({ lost: [{ name: '1', until: '2025-03-09' }] })
  change('1', { valid_to: endOfDay(day) })
  for (let again = 0; again < 2; again++) {
    await update(divided)
    expect(fields()).toEqual(['1 1/1 5', '1 1/2 3'])
    expect(as(() => Fields.find(ownedWhere({ previous_field_id: land_area_id })).count())).toBe(2)
    // One crop of 8 ha is 5 and 3 from the parts. If the ended field were counted beside them it
    // would be 16, and if the crop had stayed behind on it the parts would show nothing.
    expect(await grown(2025)).toEqual([8])
  }
})

// The farmer is told of the lost field first, then divides it by hand, takes that back and ends it
// on the day he was told. The halves left over from the mistake are archived successors of the
// same field and must not stop the real parts from being made.
test('a field that was divided by mistake passes on its crop once when it ends as told', async () => {
  const { as, update, fields, grown } = await farm('omylemzpet@farma.cz')
  await update([block('1', 0, 8)])
  sow(as, { 1: '105' }, 2025)
  const { _id, valid_from, polygon } = as(() => Fields.findOne(ownedWhere()))!
  const divided = [block('1/1', 0, 5, spring), block('1/2', 500, 3, spring)]
  const { lost = [] } = await update(divided)
  // Cuts the field's stored outline with two strips of 400 m instead of using the strips
  // themselves, so that the halves lie exactly within the field that is divided.
  const halves = [block('x', 0, 4), block('x', 400, 4)].map(
    ({ record }) => oturf.intersect(polygon, outlineIn(record))!.geometry,
  )
  await as(async () => {
    for (const part of await FieldsApi.createNewFieldsFromPolygons.call(_id, halves))
      await FieldsApi.archiveField.call({ _id: part._id })
    // The call without a last day opens the field again after the division, and only the next one
    // gives it the day from the message. In the other order the field would be left without an end
    // and nothing could go on from it.
    await FieldsApi.updateFieldValidity.call({ _id, valid_from })
    await FieldsApi.updateFieldValidity.call({ _id, valid_from, valid_to: endOfDay(lost[0]!.until!) })
  })
  for (let again = 0; again < 2; again++) {
    await update(divided)
    expect(fields()).toEqual(['1 1/1 5', '1 1/2 3'])
    expect(await grown(2025)).toEqual([8])
  }
})

// Plays a farmer who has two fields on one block, joins them in the list of the block and undoes
// that. The border of the fields lies at 400 m and the new border of the blocks at 500 m, so field
// 1 fits into one part while the other field lies across both.
test('a field that was joined by mistake passes on its crop when it ends as told', async () => {
  const { as, update, fields, grown } = await farm('rozpojeno@farma.cz')
  await update([block('1', 0, 8)])
  // The id, the creation date and the outline are taken off, so that `whole` can serve as a
  // template for a second field with the same block, first day and other details.
  const { _id, created: _, polygon, ...whole } = as(() => Fields.findOne(ownedWhere()))!
  // Both pieces are marked can_update: false, as fields that the farmer has drawn. Otherwise they
  // would follow the outline of their block instead of keeping 4 ha each.
  const drawn = (east: number) => ({
    polygon: oturf.intersect(polygon, outlineIn(block('x', east, 4).record))!.geometry,
    size: 4,
    can_update: false,
  })
  const { valid_from } = whole
  await as(async () => {
    const other = Fields.insert({ ...whole, name: 'Druhá', ...drawn(400) })
    Fields.update(_id, { $set: drawn(0) })
    sow(as, { 1: '105', Druhá: '260' }, 2025)
    // A list with one field of 8 ha stands for joining both into one. The joined field is then
    // found by its size, which no other field has at that moment, and archived, after which both
    // former fields are opened again.
    const joined = { code: '1', square: '660-1120', fields: [{ _id, name: '1', size: 8, valid_from }] }
    await EagriLandAreasApi.updateFields.call(joined)
    await FieldsApi.archiveField.call({ _id: Fields.findOne(ownedWhere({ size: 8 }))!._id })
    for (const each of [_id, other]) await FieldsApi.updateFieldValidity.call({ _id: each, valid_from })
  })
  const divided = [block('1/1', 0, 5, spring), block('1/2', 500, 3, spring)]
  const { lost = [] } = await update(divided)
  // Only the field that lies across the new border is lost. Field 1, from 0 to 400 m, is wholly
  // within 1/1, which reaches to 500 m, and can simply change over to that block.
  expect(lost).toMatchObject([{ name: 'Druhá' }])
  const valid_to = endOfDay(lost[0]!.until!)
  await as(() => FieldsApi.updateFieldValidity.call({ _id: lost[0]!.field, valid_from, valid_to }))
  for (let again = 0; again < 2; again++) {
    await update(divided)
    // The second field runs from 400 to 800 m. Up to 500 m it is on 1/1, which makes 1 ha, and
    // from there on 1/2, which makes 3 ha. Its crop and that of field 1 keep 4 ha each, within
    // rounding of the cut outlines.
    expect(fields()).toEqual(['1 4', 'Druhá 1/1 1', 'Druhá 1/2 3'])
    expect(await grown(2025)).toEqual([expect.closeTo(4, 2), expect.closeTo(4, 2)])
  }
})

// The crop hangs on the group and not on its fields, so its hectares come from the areas listed in
// the group. Those have to follow when the registry shifts hectares between the two blocks.
test('a crop of a group has the hectares that its fields have since they were measured anew', async () => {
  const { as, update, grown } = await farm('hon@farma.cz')
  const measured = (one: number, other: number) => update([block('1', 0, one), block('2', 2000, other)])
  await measured(10, 10)
  as(() => {
    const land_areas = Fields.find(ownedWhere()).map(({ _id }) => ({ land_area_id: _id, covered_area: 10 }))
    const land_areas_group_id = FieldsGroups.insert({ name: 'Hon', land_areas, covered_area: 20 })
    FieldCrops.insert({ land_areas_group_id, crop_id: '105', crop_name: 'Ječmen', valid_from: new Date('2025-01-01') })
  })
  // The blocks go to 10.2 and 9.8 ha and then to 9.8 and 10.2, so their sum stays at 20. The group
  // starts with 10 for each, and adjusting just one of the two entries would give 20.2 or 19.8.
  for (const one of [10.2, 9.8]) {
    await measured(one, 20 - one)
    expect(await grown(2025)).toEqual([expect.closeTo(20, 5)])
    expect(as(() => FieldsGroups.findOne(ownedWhere())!.covered_area)).toBeCloseTo(20, 5)
  }
  // what the registry declares doesn't stand there a second time
  const declared = { id: 'd', crop: '260', from: new Date('2025-01-01') }
  await update([{ ...block('1', 0, 9.8), crops: [declared] }, block('2', 2000, 10.2)])
  expect(await grown(2025)).toEqual([expect.closeTo(20, 5)])
})

// A harvest of the past and the present size of the group need different answers. The crop ended
// in July 2025 and the block shrinks in 2026, so the crop must keep 10 ha while the group itself
// gets smaller.
test('a group has less land since a field has become smaller, and its harvest keeps the hectares that it had', async () => {
  const { as, update, grown } = await farm('sklizen@farma.cz')
  const measured = (hectares: number, PLATNOSTOD: string) =>
    update([block('1', 0, hectares, { PLATNOSTOD }), block('2', 2000, 4)])
  await measured(6, '2020-01-01')
  as(() => {
    const land_areas = Fields.find(ownedWhere()).map(({ _id, size = 0 }) => ({ land_area_id: _id, covered_area: size }))
    const land_areas_group_id = FieldsGroups.insert({ name: 'Hon', land_areas, covered_area: 10 })
    const sown = { crop_id: '260', crop_name: 'Řepka', valid_from: new Date('2024-08-20') }
    FieldCrops.insert({ ...sown, land_areas_group_id, valid_to: endOfDay('2025-07-20') })
  })
  // First comes a correction of a tenth of a hectare, then a real loss to 3 ha, then a small gain.
  // The harvest of 2025 is asked for after the first and the last step, since either kind of
  // change could have reached back into it.
  await measured(5.9, '2026-02-10')
  expect(await grown(2025)).toEqual([10])
  await measured(3, '2026-03-10')
  await measured(3.1, '2026-04-10')
  expect(await grown(2025)).toEqual([10])
  // groupOn gives the group as it was on a day: 6 and 4 ha in 2025, 3 and 4 after 10 March 2026,
  // 3.1 and 4 after 10 April. Overwriting the areas without their history would show 7.1 on all
  // three days.
  const on = (day: string) => as(() => groupOn(FieldsGroups.findOne(ownedWhere())!, new Date(day)).covered_area)
  expect(['2025-06-01', '2026-03-20', '2026-06-01'].map(on)).toEqual([10, 7, 7.1])
})

// Block 1 grows from 6 to 9 ha on 10 March 2025. The harvest of 2024 was over by then and stays at
// 10 ha, while the crop for 2025 stands on that day and has 9 and 4. The same must come out
// whether the crop is on the fields or on their group.
test.each(['fields', 'group'])('leased land is in the crop of its %s from the next harvest on', async whose => {
  const { as, update, grown } = await farm(`${whose}.pronajem@farma.cz`)
  await update([block('1', 0, 6), block('2', 2000, 4)])
  // A crop is entered for each of three harvests before the land is leased, so the update has to
  // tell the past one from the running one and the coming one. The group variant makes a group of
  // its own for each year.
  for (const year of [2024, 2025, 2026])
    if (whose === 'fields') sow(as, { 1: '105', 2: '105' }, year)
    else
      as(() => {
        const land_areas = Fields.find(ownedWhere()).map(({ _id, size = 0 }) => ({
          land_area_id: _id,
          covered_area: size,
        }))
        const land_areas_group_id = FieldsGroups.insert({ name: 'Hon', land_areas, covered_area: 10 })
        const times = { valid_from: new Date(year - 1, 8, 20), valid_to: new Date(year, 6, 20) }
        FieldCrops.insert({ ...times, land_areas_group_id, crop_id: '105', crop_name: 'Ječmen' })
      })
  await update([block('1', 0, 9, { PLATNOSTOD: '2025-03-10' }), block('2', 2000, 4)])
  expect([await grown(2024), await grown(2025), await grown(2026)]).toEqual([[10], [13], [13]])
})

// With avoidSyncFields the block is stored but no field is made, and the declared crop has nowhere
// to stand. The next ordinary update must still put it on the new field, although the block is no
// longer new by then.
test('leased land has the crop that is declared for it, whenever it becomes a field', async () => {
  const { update, grown } = await farm('osetypacht@farma.cz')
  await update([block('1', 0, 6)])
  const crops = [{ id: 'x', crop: '105', from: new Date('2024-09-20'), to: new Date('2025-08-10') }]
  const spring = { PLATNOSTOD: '2025-03-10' }
  const joined = [block('1/1', 0, 2, spring), { ...block('1/2', 200, 7, spring), crops }]
  await update(joined, undefined, { avoidSyncFields: true })
  expect(await grown(2025)).toEqual([])
  await update(joined)
  // The old field covers 0 to 600 m and stays over both parts. Block 1/2 reaches to 900 m, so only
  // the 3 ha beyond 600 m become a field and show the declared crop, not the 7 ha of the block.
  expect(await grown(2025)).toEqual([expect.closeTo(3, 1)])
})

const inMarch = { PLATNOSTOD: '2026-03-10' }
// The expected rows are first those of 1 June 2025 and then those of 1 June 2026, on either side
// of 10 March 2026. Where the registry claims the new code ever since 2020, the old code stays for
// both days. On the joined block both fields say '3 10', as the hectares belong to the block and
// not to the field.
test.each<[what: string, then: PortalBlock[], now: PortalBlock[], told: string[]]>([
  ['is called otherwise', [block('1', 0, 6)], [block('2', 0, 5.9, inMarch)], ['1 6', '2 5.9']],
  ['has only another id', [block('1', 0, 6)], [block('1', 0, 6, { IDDPB: '77' })], ['1 6', '1 6']],
  ['is said to have been called so', [block('1', 0, 6)], [block('2', 0, 6)], ['1 6', '1 6']],
  ['is joined', [block('1', 0, 6), block('2', 600, 4)], [block('3', 0, 10, inMarch)], ['1 6', '2 4', '3 10', '3 10']],
])(
  'books tell the block that a field was on then, whatever the registry has made of it: %s',
  async (what, ...given) => {
    const [then, now, told] = given
    const { as, update } = await farm(`${what.replaceAll(' ', '.')}@farma.cz`)
    await update(then)
    await update(now)
    const fields = as(() => Fields.find(currentLand()).fetch())
    // Asks each field for the block it was on that day and for the area that the books use for a
    // work on that day. The two come from different modules and have to agree on the same version
    // of the block.
    const on = (day: string) =>
      fields.map(field => {
        const hectares = as(() => areasOnDay(fields)).getAreaByActivityDate(field, startOfDay(day))
        return `${blockOn(field, day)?.ZKOD} ${hectares}`
      })
    expect([...on('2025-06-01').sort(), ...on('2026-06-01')]).toEqual(told)
  },
)

const inAutumn = { PLATNOSTOD: '2026-09-15' }
// The wheat runs to the end of 2026 and the blocks change on 15 September, in the middle of its
// time. The report must still name the blocks on which it was harvested; after the division there
// are two fields, and each of their rows says block 1 with its 10 ha.
test.each<[what: string, then: PortalBlock[], now: PortalBlock[], told: string[]]>([
  ['joined', [block('1', 0, 6), block('2', 600, 4)], [block('3', 0, 10, inAutumn)], ['1 6', '2 4']],
  ['divided', [block('1', 0, 10)], [block('1', 0, 6, inAutumn), block('2', 600, 4, inAutumn)], ['1 10', '1 10']],
])(
  'the crop sequence names the blocks that were harvested, though they are %s since',
  async (what, then, now, told) => {
    const { as, update } = await farm(`${what}.sled@farma.cz`)
    await update(then)
    const wheat = { crop_id: '105', crop_name: 'Pšenice', valid_from: startOfDay('2025-09-20') }
    as(() => {
      for (const { _id: land_area_id } of Fields.find(ownedWhere()).fetch())
        FieldCrops.insert({ ...wheat, land_area_id, valid_to: endOfDay('2026-12-31') })
    })
    await update(now)
    const year = { from: startOfDay('2026-01-01'), to: endOfDay('2026-12-31') }
    const rows = await as(() => CropsReportApi.report.call(year))
    expect(rows.map(({ code, landAreaHa }) => `${code} ${landAreaHa}`).sort()).toEqual(told)
  },
)

/** On two blocks, or a single one of ten hectares. */
const [onTwo, onOne] = [[block('1', 0, 6), block('2', 600, 4)], [block('1', 0, 10)]]
/**
 * The wheat already stands when the books of 2025 are closed. The maize comes only on 20 April
 * 2026, after the blocks have changed in March, and so lies in the future at both moments at which
 * the books are read.
 */
const [wheatOfAutumn, maizeOfSpring] = [
  { crop_id: '105', crop_name: 'Pšenice', valid_from: startOfDay('2025-09-20'), valid_to: endOfDay('2026-08-10') },
  { crop_id: '433', crop_name: 'Kukuřice', valid_from: startOfDay('2026-04-20'), valid_to: endOfDay('2026-10-10') },
]
test.each<[what: string, then: PortalBlock[], now: PortalBlock[], sown: typeof wheatOfAutumn]>([
  ['joined', onTwo, [block('3', 0, 10, inMarch)], wheatOfAutumn],
  ['divided', onOne, [block('1', 0, 6, inMarch), block('2', 600, 4, inMarch)], wheatOfAutumn],
  ['divided before maize', onOne, [block('1', 0, 6, inMarch), block('2', 600, 4, inMarch)], maizeOfSpring],
  ['bordered otherwise', onTwo, [block('1', 0, 4, inMarch), block('2', 400, 6, inMarch)], wheatOfAutumn],
])("last year's book stays as it was when blocks are %s in spring", async (what, then, now, sown) => {
  // Only Date is faked. Timers stay real, so that the server and its promises go on working while
  // the clock of the program stands on a chosen day, here three weeks before the registry changes
  // the blocks.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-02-15T09:00Z') })
  // Registered at once, so that the real clock is back even if the test fails halfway. Otherwise
  // later tests, many of which count from today, would run in 2026-02.
  onTestFinished(() => void vi.useRealTimers())
  const { as, update } = await farm(`${what.replaceAll(' ', '.')}.lonska@farma.cz`)
  await update(then)
  as(() => {
    for (const { _id: land_area_id } of Fields.find(ownedWhere()).fetch()) FieldCrops.insert({ ...sown, land_area_id })
  })
  work(as, '2025-11-05')
  const year = { season: 2025, from: startOfDay('2025-01-01'), to: endOfDay('2025-12-31') }
  // Reduces two reports to name, block, crop and the three area figures. Other columns are left
  // aside, so a difference here means that the farmer's book of last year has changed in something
  // he has written down.
  const told = () =>
    as(async () => {
      // nothing was spread, but the land is there
      const books = [
        await ActivitiesReportApi.getReport.call(year),
        await FieldsFertilizersReportApi.getReport.call(year),
      ]
      return books
        .flat()
        .map(({ fieldName, code, crop, activities }) => [
          [fieldName, code, crop],
          activities.map(({ landAreaHa, fieldAreaHa, coveredAreaHa }) => [landAreaHa, fieldAreaHa, coveredAreaHa]),
        ])
    })
  const before = await told()
  // One row for each field in each of the two reports. Without this check, two empty books would
  // be equal as well and the comparison at the end would prove nothing.
  expect(before).toHaveLength(then.length * 2)
  // The clock moves past 10 March 2026 before the new blocks are loaded, so the change is already
  // in force when the books are read again.
  vi.setSystemTime('2026-04-08T09:00Z')
  await update(now)
  expect(await told()).toEqual(before)
})

// The block is worked in November 2025 as one field of 10 ha and divided in March 2026, and maize
// is then sown on both parts. The report of 2025 has a row for each part, under its present name
// but with block 1, where the work was done.
test('what was done before a block was divided stands on that, also for crops that are sown on its parts', async () => {
  const { as, update } = await farm('podmitka@farma.cz')
  await update([block('1', 0, 10)])
  work(as, '2025-11-05')
  await update([block('1', 0, 6, inMarch), block('2', 600, 4, inMarch)])
  as(() => {
    for (const { _id: land_area_id } of Fields.find(currentLand()).fetch())
      FieldCrops.insert({ ...maizeOfSpring, land_area_id })
  })
  const year = { season: 2025, from: startOfDay('2025-01-01'), to: endOfDay('2025-12-31') }
  const rows = await as(() => ActivitiesReportApi.getReport.call(year))
  expect(rows.map(({ fieldName, code, crop }) => `${fieldName} on ${code}: ${crop}`).sort()).toEqual([
    '1 2 on 1: Kukuřice',
    '1 on 1: Kukuřice',
  ])
})

/**
 * Two firms of one farmer, told apart by the UZIVATEL of a block. Agro keeps the metres 0 to 1000
 * under the old code, and from 10 April 2026 on Petr has the 6 ha after that as 1/1.
 */
const ofAgro = { UZIVATEL: { IDUZIVATELE: '1', IC: '27481531', OBCHODNIJMENO: 'Agro' } }
const ofSon = { UZIVATEL: { IDUZIVATELE: '2', IC: '12345679', OBCHODNIJMENO: 'Petr' } }
const inApril = { PLATNOSTOD: '2026-04-10' }
const partOfAgro = block('1', 0, 10, { ...ofAgro, ...inApril })
const partOfSon = block('1/1', 1000, 6, { ...ofSon, ...inApril })
// Each row is a list of updates. The firms are read together, or one after the other in either
// order, and the result must not depend on which of them was loaded first.
test.each([
  ['together', [[partOfAgro, partOfSon]]],
  ['the one that gives first', [[partOfAgro], [partOfSon]]],
  ['the one that gets first', [[partOfSon], [partOfAgro]]],
])(
  'each own firm has its books and claims from the day on that a block was divided between them: %s',
  async (...row) => {
    const [how, loads] = row
    vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-01-05T10:00') })
    onTestFinished(() => void vi.useRealTimers())
    const mail = `firmy${how.length}@farma.cz`
    const { as, update } = await farm(mail)
    // Makes the companies of the profile from the same objects as the blocks, so that number and
    // name are certain to match. The reports are later asked for by that name.
    const companies = [ofAgro, ofSon].map(({ UZIVATEL: { IC: id, OBCHODNIJMENO: name } }) => ({ _id: id, id, name }))
    Users.update(
      { 'emails.address': mail },
      { $set: { 'profile.companies': companies, 'profile.company': companies[0] } },
    )
    await update([block('1', 0, 16, ofAgro)])
    const machine_id = as(() => Machines.insert({ name: 'Zetor' }))
    // Works the whole land of the day with 160 litres. At 16 ha that is 10 litres a hectare, which
    // makes the fuel figures at the end easy to check.
    const till = (day: string) => work(as, day, { machine_id, fuel: { consumed: 160, unit: 'l' } })
    vi.setSystemTime(new Date('2026-04-22T10:00'))
    // Both works are entered while the farm still believes in a single field of 16 ha. One lies
    // before the division of 10 April and one after it, so only the second has to be shared out
    // once the firms are loaded.
    till('2026-04-09')
    till('2026-04-20')
    const [{ _id } = { _id: '' }] = as(() => Fields.find(currentLand()).fetch())
    // Replaces the list of land made by work(), so that just 6 of the 16 ha are covered, as much
    // as Petr gets. It has no machine and no fuel, so it appears in the books but adds nothing to
    // the claims.
    work(as, '2026-04-21', { land_areas: [{ land_area_id: _id, covered_area: 6 }] })
    vi.setSystemTime(new Date('2026-05-20T10:00'))
    for (const blocks of loads) await update(blocks)
    till('2026-05-02')

    const worked = async (customer: string) => {
      const year = { season: 2026, from: startOfDay('2026-01-01'), to: endOfDay('2026-12-31') }
      const rows = await as(() => ActivitiesReportApi.getReport.call({ ...year, customer }))
      const works = rows.flatMap(({ activities }) => activities)
      const days = works.map(({ fromDate, coveredAreaHa }) => `${dayOf(fromDate)} ${round(coveredAreaHa, 1)}`)
      return days.sort()
    }
    const claimed = (firm: string) =>
      Promise.all(
        [3, 4].map(async month => {
          const { area, consumption } = await as(() => FuelReportPdfApi.getFigures.call({ year: 2026, month, firm }))
          return [area, consumption]
        }),
      )
    // On 9 April all 16 ha are Agro's. On 20 April the same work counts as 10 and 6, and the 6 ha
    // of 21 April are Petr's alone. The work of 2 May is entered after the division and falls on
    // both firms from the start.
    expect(await worked('Agro')).toEqual(['2026-04-09 16', '2026-04-20 10', '2026-05-02 10'])
    expect(await worked('Petr')).toEqual(['2026-04-20 6', '2026-04-21 6', '2026-05-02 6'])
    // For April Agro has 16 ha from the 9th and 10 ha from the 20th, so 26 ha and 260 litres, and
    // for May 10 ha and 100. Petr has 6 ha and 60 litres in each month. In April that adds up to
    // the 320 litres that were entered, so none is claimed twice.
    expect(await claimed('Agro')).toEqual([
      ['26', '260'],
      ['10', '100'],
    ])
    expect(await claimed('Petr')).toEqual([
      ['6', '60'],
      ['6', '60'],
    ])
  },
)

// The registry changes nothing but the name, and the first day of the block stays in 2020. Both
// the old and the new name must find the one row of 2025, also for a field that doesn't follow its
// block.
test.each([true, false])(
  'books of a firm are found by the name that it had before the registry renamed it: %s',
  async can_update => {
    const { as, update, change } = await farm(`jmeno${can_update}@farma.cz`)
    await update([block('1', 0, 6, ofAgro)])
    change('1', { can_update })
    work(as, '2025-11-05')
    await update([block('1', 0, 6, { UZIVATEL: { ...ofAgro.UZIVATEL, OBCHODNIJMENO: 'Agro Dvůr' } })])
    const year = { season: 2025, from: startOfDay('2025-01-01'), to: endOfDay('2025-12-31') }
    for (const customer of ['Agro', 'Agro Dvůr'])
      expect(await as(() => ActivitiesReportApi.getReport.call({ ...year, customer }))).toHaveLength(1)
  },
)

const remeasured = { PLATNOSTOD: '2026-08-10' }
// `now` is a list of updates, `to` the block that the farmer then chooses, and `told` the codes in
// June 2025 and June 2026. If his block has gone, the old one stays in the past; if he only
// corrects a mistake, the new one counts for both days. In the last row block 3 was made in March
// and measured again in August, and the change must fall in March.
test.each<[why: string, now: PortalBlock[][], to: string, told: string[]]>([
  ['its own has left the registry', [[block('2', 600, 4, inMarch)]], '2', ['1', '2']],
  ['it was said to be on a wrong one', [[block('1', 0, 6), block('2', 600, 4)]], '2', ['2', '2']],
  [
    'the registry has made that of a part of its own',
    [inMarch, remeasured].map(since => [block('1', 0, 3, since), block('3', 300, 3, since)]),
    '3',
    ['1', '3'],
  ],
])('where a field was before the farmer put it on another block: %s', async (why, now, to, told) => {
  const { as, update, change } = await farm(`${why.length}.blok@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  // A field that doesn't follow its block stays where it was when the updates bring other blocks.
  // Only then is there something for the farmer to put right by hand.
  change('1', { can_update: false })
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  for (const blocks of now) await update(blocks)
  await as(() => {
    const { _id: land_area_id } = EagriLandAreas.findOne(ownedWhere({ name: to }))!
    return FieldsApi.changeLandArea.call({ _id, land_area_id })
  })
  const field = as(() => Fields.findOne(_id))!
  expect(['2025-06-01', '2026-06-01'].map(day => blockOn(field, day)?.ZKOD)).toEqual(told)
})

// The field keeps naming block 2 after that has left the list. Asking for the block by the field
// must then give nothing, so that nobody draws along an outline that is no longer valid.
test('a field is drawn along its block as long as that is in the registry', async () => {
  const { as, update } = await farm('obrys@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  const drawnAlong = () => {
    const { _id } = Fields.findOne(ownedWhere({ name: '2' }))!
    return FieldsApi.getEagriLandAreaByFieldId.call(_id)
  }
  expect(await as(drawnAlong)).toMatchObject({ name: '2' })
  await update([block('1', 0, 6)])
  expect(await as(drawnAlong)).toBeUndefined()
})

// The part begins with 3 of the 6 ha of the whole and grows to 9 in the next year. Its share of
// the former land is 3/6, so 0.5; reckoned with its present size it would be 1.5, and works on the
// whole would count for more than was done.
test('a part that has got more land since had no more of the whole', async () => {
  const { as, update } = await farm('podil@farma.cz')
  await update([block('1', 0, 6)])
  const spring = { PLATNOSTOD: '2025-03-10' }
  await update([block('1', 0, 3, spring), block('1/2', 300, 3, spring)])
  await update([block('1', 0, 3, spring), block('1/2', 300, 9, { PLATNOSTOD: '2026-03-10' })])
  const { _id, previous_field_id } = as(() => Fields.findOne(ownedWhere({ size: 9 })))!
  expect(as(() => withFormerLand([_id])).get(previous_field_id!)).toBeCloseTo(0.5)
})

// Two drawn fields share a block of 12 ha: one up to 400 m, the other from there to 1200 m. The
// new border at 600 m cuts the second one into 2 and 6 ha, and both pieces must go on even though
// the first piece shares block 1/1 with a field that stays.
test('land of an ended field that lies on a block with other fields stays the farm’s', async () => {
  const { as, update, fields, change } = await farm('zbytekbloku@farma.cz')
  await update([block('1', 0, 12)])
  const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere()))!
  const land = (east: number, size: number) => {
    const polygon = soundOutline(outlineIn(block('1', east, size).record)!)
    return { size, can_update: false, polygon }
  }
  change('1', land(0, 4))
  as(() => Fields.insert({ ...whole, name: 'Druhá', ...land(400, 8) }))
  const divided = [block('1/1', 0, 6), block('1/2', 600, 6)]
  expect(await update(divided)).toMatchObject({ lost: [{ name: 'Druhá' }] })
  change('Druhá', { valid_to: new Date(Date.now() - 1000) })
  // what was entered without an outline is elsewhere, as this land was another field's
  as(() => Fields.insert({ name: 'Psané', size: 3, valid_from: new Date('2024-01-01') }))
  for (let again = 0; again < 2; again++) {
    // The result has no further keys, so nothing is reported as written, lost or kept. The field
    // without an outline has 3 ha but must not be suspected of being this land, whose place is
    // known from the ended field.
    expect(await update(divided)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    expect(fields()).toEqual(['1 4', expect.stringMatching(/^Druhá 1\/1 2(\.00|$)/), 'Druhá 1/2 6', 'Psané 3'])
  }
})

// Field 2 lies from 600 to 1000 m between two drawn ones. In the first row the blocks now meet at
// 800 m, so it goes on as 2 ha on each. In the second row block 1 ends there and block 3 starts at
// 1000 m, so just 2 ha are left, and a single piece keeps the plain name.
test.each([
  ['two blocks', [block('1', 0, 8), block('3', 800, 8)], ['1 6', '2 1 2', '2 3 2', '3 6']],
  ['one block, the rest given up', [block('1', 0, 8), block('3', 1000, 6)], ['1 6', '2 2', '3 6']],
])(
  'land of an ended field that has come to %s with fields drawn by hand gets its own',
  async (where, after, expected) => {
    const { as, update, fields, change } = await farm(`${where.length}.kreslene@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4), block('3', 1000, 6)])
    for (const name of ['1', '3']) change(name, { can_update: false })
    expect(await update(after)).toMatchObject({ lost: [{ name: '2', hectares: 4 }] })
    change('2', { valid_to: new Date(Date.now() - 1000) })
    for (let again = 0; again < 2; again++) {
      expect(await update(after)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
      expect(fields()).toEqual(expected)
    }
    // who doesn't want it isn't given it again
    as(() =>
      Fields.update(
        ownedWhere({ previous_field_id: { $ne: null } }),
        { $set: { archived: new Date() } },
        { multi: true },
      ),
    )
    // The pieces were archived just before, and the query found them by having a previous field at
    // all. The update has the same blocks as before and must take the archived pieces as a
    // decision, not as land without a field.
    await update(after)
    expect(fields()).toEqual(['1 6', '3 6'])
  },
)

// The farmer has ended field 2 himself. After that its block is renamed, then vanishes, and then
// both neighbours are renumbered and reach 10 m into it, from 600 to 610 m and from 1000 down to
// 990 m. In none of these steps may the land come back as a field.
test('land that the farmer has given up stays away, however its neighbours and itself are numbered and measured', async () => {
  const { update, fields, change } = await farm('pacht@farma.cz')
  const own = [block('1', 0, 6), block('3', 1000, 6)]
  await update([...own, block('2', 600, 4)])
  change('2', { valid_to: new Date(Date.now() - 1000) })
  // the registry may have it in his name until spring
  for (const after of [[...own, block('2/9', 600, 4)], own, [block('1/1', 0, 6.1), block('3/1', 990, 6.1)]]) {
    expect(await update(after)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    // The patterns only look at the beginning, so the neighbours may follow their own new
    // measurement from 6 to 6.1 ha. A third entry would be the land that was given up.
    expect(fields()).toEqual([expect.stringMatching(/^1 6/), expect.stringMatching(/^3 6/)])
  }
})

test.each<[string, after: PortalBlock[], lost: number]>([
  ['called otherwise', [block('1/9', 0, 5.9)], 0],
  ['divided where the fields are', [block('1/1', 0, 2.95), block('1/2', 300, 2.95)], 0],
  ['divided elsewhere', [block('1/1', 0, 4), block('1/2', 400, 2)], 1],
  ['divided, and one half keeps its number', [block('1', 0, 3), block('1/2', 300, 3)], 0],
  ['given up by half of it', [block('1', 0, 3)], 1],
])('fields that the farmer made on a block stay his when it is %s', async (name, after, lost) => {
  // The two fields meet at 300 m, and the last column says how many of them are reported as lost.
  // A new border at 400 m leaves the second one, from 300 to 600 m, on two blocks, so one is lost;
  // a border at 300 m or 295 m of land in each part leaves both where they are.
  const { as, update, fields, change } = await farm(`${name.length}.deleno@farma.cz`)
  await update([block('1', 0, 6)])
  const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere()))!
  change('1', { size: 3, can_update: false, polygon: soundOutline(outlineIn(block('1/1', 0, 3).record)!) })
  const polygon = soundOutline(outlineIn(block('1/2', 300, 3).record)!)
  as(() => Fields.insert({ ...whole, name: 'Druhá', size: 3, can_update: false, polygon }))
  const { lost: named = [] } = await update(after)
  expect([fields(), named.length]).toEqual([['1 3', 'Druhá 3'], lost])
  const codes = as(() => Fields.find(currentLand()).map(({ land_area }) => land_area?.ZKOD))
  // Where nothing is lost, the fields must also have changed over to the new codes. Keeping name
  // and size isn't enough, as they would then still point to a block that is gone.
  if (!lost) expect(new Set(codes)).toEqual(new Set(after.map(({ record }) => record.ZKOD)))
})

// The farmer has 1 ha on a block of 6. If it is drawn in the first hundred metres, the new block
// 1/2 is wholly free and becomes a field, while the other 2 ha on 1/1 stay out as before. If his
// outline still shows the whole block, it can't be told which hectare is his, and nothing new is
// made.
test.each([
  ['drawn', soundOutline(outlineIn(block('1', 0, 1).record)!), ['1 1', '1/2 3']],
  ['nobody knows where', soundOutline(outlineIn(block('1', 0, 6).record)!), ['1 1']],
])(
  'land of a block of which the farmer has a part, %s, counts once when it is divided',
  async (where, polygon, has) => {
    const { update, fields, change } = await farm(`${where.length}.cast@farma.cz`)
    await update([block('1', 0, 6)])
    change('1', { size: 1, can_update: false, polygon })
    await update([block('1/1', 0, 3), block('1/2', 300, 3)])
    expect(fields()).toEqual(has)
  },
)

// The field is cut back from 6 to 2 ha as of today, while its block is already in two parts with
// the border at 100 m. The missing 4 ha must not return, neither with the same parts nor when
// these get new numbers.
test('what a farmer has given up of a field after its block was divided stays in none, however the parts are numbered', async () => {
  const { as, update, fields } = await farm('zmenseno@farma.cz')
  await update([block('1', 0, 6)])
  await update([block('1/1', 0, 1), block('1/2', 100, 5)])
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const polygon = soundOutline(outlineIn(block('x', 0, 2).record)!)
  await as(() => FieldsApi.reshapeField.call({ _id, polygon, since: new Date() }))
  for (const after of [
    [block('1/1', 0, 1), block('1/2', 100, 5)],
    [block('1/3', 0, 1), block('1/4', 100, 5)],
  ]) {
    await update(after)
    expect(fields()).toEqual([expect.stringMatching(/^1 2/)])
  }
})

test.each(['today', 'ever'])(
  'a strip that the farmer has left out of his field since %s is not its neighbour’s on the same block',
  async since => {
    const { as, update, fields } = await farm(`${since}.pruh@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4)])
    await update([block('3', 0, 10, spring)])
    const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
    const polygon = soundOutline(outlineIn(block('x', 0, 5.8).record)!)
    // reshapeField changes the field from a day on and keeps the time before, whereas
    // updateFieldGeometryPath takes no date, as if the field had never been larger. The strip must
    // stay out either way.
    if (since === 'today') await as(() => FieldsApi.reshapeField.call({ _id, polygon, since: new Date() }))
    else await as(() => FieldsApi.updateFieldGeometryPath.call({ _id, polygon }))
    for (const after of [block('3', 0, 10, spring), block('4', 0, 10, next)]) {
      await update([after])
      expect(fields()).toEqual([expect.stringMatching(/^1 5.8/), '2 4'])
    }
  },
)

test('a block that goes on from an ended field has at once the hectares that the registry measured', async () => {
  const { as, update, change } = await farm('vymera@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  change('1', { valid_to: new Date(Date.now() - 1000) })
  // outlines and what was measured are never quite the same
  const moved = [block('1', 0, 4, { ...next, VYMERA: '3.97' }), block('2', 400, 6, next)]
  for (let again = 0; again < 2; again++) {
    await update(moved)
    expect(as(() => Fields.findOne(ownedWhere({ name: '1', valid_to: null })))).toMatchObject({ size: 3.97 })
  }
})

test('an ended field with more plans than can be changed at once keeps no other field from the update', async () => {
  const { as, update, change } = await farm('mnohoplanu@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  as(() => {
    const land_areas = [{ land_area_id: Fields.findOne(ownedWhere({ name: '1' }))!._id, covered_area: 1 }]
    // Counting from 0 to 600 makes 601 plans on the ended field, more than the update changes in
    // one go. Block 2 has grown from 600 down to 400 m, and '2 (2)' is that new land: the
    // neighbour is dealt with, while no field goes on from field 1 for now.
    for (let i = 0; i <= 600; i++) Activities.direct.insert({ planned: true, done: false, land_areas })
  })
  change('1', { valid_to: new Date(Date.now() - 1000) })
  await update([block('1', 0, 4, { ...next, VYMERA: '3.97' }), block('2', 400, 6, next)])
  expect(as(() => Fields.find(ownedWhere({ valid_to: null })).map(field => field.name))).toEqual(['2', '2 (2)'])
})

// Field 1 hasn't been ended, though its block is in halves. When the border moves from 600 to 580
// m, the strip belongs to that field still, so field 2 may not grow to 6.2 ha over land that field
// 1 covers.
test('a strip that comes from a field whose own block is gone stays in that', async () => {
  const { update, fields } = await farm('zaniklo@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 6)])
  const halves = [block('1/1', 0, 3), block('1/2', 300, 3)]
  await update([...halves, block('2', 600, 6)])
  await update([halves[0]!, block('1/2', 300, 2.8), block('2', 580, 6.2)])
  expect(fields()).toEqual(['1 6', expect.stringMatching(/^2 6(\.0\d)?$/)])
})

// The block has one declared crop but two fields since the join. Each of them needs a crop of its
// own, as both are part of what the registry calls wheat or rape there.
test('what is declared for a block that was joined grows on each of its fields', async () => {
  const { as, update } = await farm('spolecne@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  const declared = { id: 'x', crop: '105', from: new Date('2026-09-20') }
  await update([{ ...block('3', 0, 10), crops: [declared] }])
  const grown = as(() =>
    Fields.find(currentLand()).map(({ _id }) => FieldCrops.findOne({ land_area_id: _id })?.crop_id),
  )
  expect(grown).toEqual(['105', '105'])
})

test('a field of which a corner was moved and put back follows its block', async () => {
  const { as, update } = await farm('roh@farma.cz')
  await update([block('1', 0, 6)])
  const { _id, polygon } = as(() => Fields.findOne(ownedWhere()))!
  const moved = soundOutline(outlineIn(block('x', 0, 5.99).record)!)
  // First an outline that is a metre shorter, which makes the field one that the farmer has drawn,
  // then the stored original again. Putting it back must restore can_update, or the field would
  // never follow the registry again for a correction that was undone.
  for (const [drawn, can_update] of [
    [moved, false],
    [polygon, true],
  ] as const) {
    await as(() => FieldsApi.updateFieldGeometryPath.call({ _id, polygon: drawn }))
    expect(Fields.findOne(_id)).toMatchObject({ can_update })
  }
  // as the registry has measured it, and not its outline
  expect(Fields.findOne(_id)!.size).toBe(6)
})

// Block 1/2 is read while field 1 still covers it. The land must be handed over once block 1 has
// told its smaller outline, and not be reported as lost or made into a second field in between.
test('a block that gives land to a new one may come after it', async () => {
  const { update, fields } = await farm('poradi@farma.cz')
  await update([block('1', 0, 6)])
  expect(await update([block('1/2', 300, 3), block('1', 0, 3)])).not.toHaveProperty('lost')
  expect(fields()).toEqual(['1 3', '1 1/2 3'])
})

// The drawn field lies from 0 to 600 m and names no block. Block 2 is wholly under it and is
// reported as kept; block 3 runs from 500 to 900 m, so 3 of its 4 ha lie beyond the drawing and
// become a field.
test('who has drawn fields before he loads his blocks is told what has no field of its own, and gets what is left', async () => {
  const { update, fields, change } = await farm('nakreslil@farma.cz')
  await update([block('1', 0, 6)])
  change('1', { name: 'Kresba', land_area: {}, can_update: false })
  const blocks = [block('2', 0, 3), block('3', 500, 4)]
  const kept = { name: expect.stringContaining('2'), hectares: 3, fields: [{ name: 'Kresba' }] }
  expect(await update(blocks)).toMatchObject({ kept: [kept] })
  expect(fields()).toEqual([expect.stringMatching(/^3 3/), 'Kresba 6'])
  // hectares alone don't tell where a field lies
  change('Kresba', { polygon: null })
  // Without an outline the drawing has only its 6 ha to go by, and block 4 happens to have as
  // many. The farmer is told that the two may be the same land, since size alone doesn't decide
  // it.
  expect(await update([...blocks, block('4', 2000, 6)])).toMatchObject({ written: [{ name: 'Kresba', hectares: 6 }] })
  // what he has decided to keep isn't told each time
  expect(await update(blocks)).toEqual({ blocks: 0, hectares: 0, missing: 0, lost: [expect.anything()] })
})

// The wish may stand on the field or be given for one update. Either way the 3 ha by which the
// block grows are reported with name, code and square and made into nothing. The second load has
// the same blocks and must be silent.
test.each<[string, said: Record<string, unknown>, choices: Choices]>([
  ['of these fields', { update_only_existing: true, can_update: false }, {}],
  ['of this update', {}, { avoidSyncFields: true }],
])('who has said %s that he wants no new ones is told of leased land on his blocks', async (where, said, choices) => {
  const { update, fields, change } = await farm(`${where.length}.bezpoli@farma.cz`)
  await update([block('1', 0, 6)])
  change('1', said)
  const joined = [block('1', 0, 9, { PLATNOSTOD: '2025-03-10' })]
  const told = { joined: [{ name: '1, 1 660-1120', hectares: expect.closeTo(3, 1) }] }
  expect(await update(joined, undefined, choices)).toMatchObject(told)
  expect(await update(joined, undefined, choices)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
  expect(fields()).toEqual(['1 6'])
})

// A first load with avoidSyncFields finds no fields at all, and reporting each block as leased
// land would be noise. Only block 2, which comes after the farm has its first block, is news, and
// only once.
test('who wants no new fields is told of a new block of leased land once, and not of all blocks of a new farm', async () => {
  const { update } = await farm('novyblok@farma.cz')
  const leased = [block('1', 0, 6), block('2', 600, 4)]
  expect(await update(leased.slice(0, 1), undefined, { avoidSyncFields: true })).not.toHaveProperty('joined')
  await update(leased.slice(0, 1))
  const told = { joined: [{ name: '2, 2 660-1120', hectares: expect.closeTo(4, 1) }] }
  expect(await update(leased, undefined, { avoidSyncFields: true })).toMatchObject(told)
  expect(await update(leased, undefined, { avoidSyncFields: true })).not.toHaveProperty('joined')
})

test('land that joins a block of fields drawn by hand strip by strip is told once it is more than a strip', async () => {
  const { update, change } = await farm('prouzky@farma.cz')
  await update([block('1', 0, 6)])
  change('1', { can_update: false })
  const told: unknown[] = []
  // Each load adds 0.2 ha. The first strip is too little to mention, the second brings the sum to
  // 0.4 ha and is reported with that sum, and those after it are not. Comparing with the last load
  // alone would never find more than a strip.
  for (const hectares of [6.2, 6.4, 6.6, 6.8])
    told.push((await update([block('1', 0, hectares)], undefined, { avoidSyncFields: true })).joined)
  expect(told).toEqual([undefined, [{ name: '1, 1 660-1120', hectares: expect.closeTo(0.4, 1) }], undefined, undefined])
})

/** It had six hectares until the registry measured it anew. */
function onceSix(code: string, east: number, hectares: number): PortalBlock {
  const { record } = block(code, east, hectares, { PLATNOSTOD: '2025-03-10' })
  // The versions are in order of time, the one of 6 ha from 2020 first and the present one from 10
  // March 2025 last. Both carry the new code, so the former code can't be learned from them.
  return { record, versions: [block(code, east, 6).record, record] }
}
/** A block keeps its id unless the case is about ids. */
test.each<[string, before: PortalBlock[], after: PortalBlock[], fields: string[], lost: string[]]>([
  [
    'joined with another one under its own code',
    [block('1', 0, 6), block('2', 600, 4)],
    [block('1', 0, 10)],
    ['1 6', '2 4'],
    [],
  ],
  ['called otherwise, and the same land', [block('1', 0, 6)], [block('1/9', 0, 6)], ['1 6'], []],
  ['called and measured otherwise', [block('1', 0, 6)], [block('1/9', 0, 5.9)], ['1 5.9'], []],
  [
    'called otherwise, and gets land of one that was as large since the same day',
    [block('1', 0, 6), block('2', 600, 6)],
    [onceSix('2/9', 400, 8), onceSix('1/9', 0, 4)],
    ['1 4', '1 2/9 2', '2 6'],
    [],
  ],
  ['told without its hectares', [block('1', 0, 6)], [block('1', 0, 6, { VYMERA: '' })], ['1 6'], []],
])('no hectare is doubled or lost when a block is %s', async (name, before, after, expected, lost) => {
  // In the row where both blocks once had 6 ha since the same day, size and date fit either field,
  // so just the place can tell them apart. Block 2/9 now begins at 400 m: field 1 keeps 4 ha, its
  // other 2 ha go on as '1 2/9', and field 2 keeps its 6 under the new code.
  const { as, update, fields } = await farm(`${name.length}@farma.cz`)
  const outlines = () => as(() => Fields.find(currentLand(), { sort: { name: 1 } }).map(({ polygon }) => polygon))
  const outlineOf = ({ record }: PortalBlock) => soundOutline(outlineIn(record)!)
  await update(before)
  for (let again = 0; again < 2; again++) {
    const { lost: named = [] } = await update(after)
    expect(named.map(field => field.name)).toEqual(lost)
    expect(fields()).toEqual(expected)
  }
  // Outlines can be compared one to one only if there are as many fields as blocks and no block
  // came without hectares. In the other rows a field is a piece of its block, and its outline
  // differs by right.
  if (after.length === expected.length && after.every(({ record }) => record.VYMERA))
    expect(outlines()).toEqual(after.map(outlineOf))
})

const moved = { PLATNOSTOD: '2025-03-10' }
/**
 * An outline of two separate strips, each given as its first metre and its width. With it two
 * blocks can swap land that lies at their far ends.
 */
const inTwo = (one: [number, number], other: [number, number]) => ({
  ...moved,
  GEOMETRIE: `MULTIPOLYGON (${[one, other].map(([east, width]) => `(${ring(east, 0, width, 100)})`).join()})`,
})
// Land changes its block but not its field's crop, so it becomes a field named after the one it
// comes from. In the first rows block 1 takes the metres 800 down to 600 from block 2: field 1
// stays at 6 ha, field 2 keeps 2, and '2 1' is its former land on block 1.
test.each<[string, after: PortalBlock[], fields: string[]]>([
  ['to one that is read first', [block('1', 0, 8, moved), block('2', 800, 2, moved)], ['1 6', '2 2', '2 1 2']],
  ['to one that is read last', [block('2', 800, 2, moved), block('1', 0, 8, moved)], ['1 6', '2 2', '2 1 2']],
  [
    'for some of its land',
    [block('1', 0, 6, inTwo([100, 500], [900, 100])), block('2', 600, 4, inTwo([600, 300], [0, 100]))],
    ['1 5', '1 2 1', '2 3', '2 1 1'],
  ],
  [
    'to a new one that has land of both',
    [block('1', 0, 3, moved), block('3', 300, 5, moved), block('2', 800, 2, moved)],
    ['1 3', '1 3 3', '2 2', '2 3 2'],
  ],
])('land that a block gives to its neighbour %s keeps what grows there', async (how, after, expected) => {
  const { as, update, fields, grown } = await farm(`${how.length}.hranice@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  // One crop stands on the day of the change and the other is planned for a later harvest. Both
  // must follow the land, so for 2025 and 2027 the hectares stay 6 and 4 although the fields are
  // now three or four.
  for (const year of [2025, 2027]) sow(as, { 1: '105', 2: '260' }, year)
  for (let again = 0; again < 2; again++) {
    expect(await update(after)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    expect(fields()).toEqual(expected)
    for (const year of [2025, 2027]) expect(await grown(year)).toEqual([expect.closeTo(6, 1), expect.closeTo(4, 1)])
  }
})

test.each<[string, after: PortalBlock[], endsBefore: boolean, fields: string[]]>([
  [
    'when a neighbour gets some of its land',
    [block('1', 0, 8, moved), block('3', 800, 2, moved)],
    false,
    ['1 6', '2 1 2', '2 3 2'],
  ],
  [
    'when its land and its neighbour’s are divided anew',
    [block('1/1', 0, 3, moved), block('3', 300, 5, moved), block('2/1', 800, 2, moved)],
    false,
    ['1 1/1 3', '1 3 3', '2 2/1 2', '2 3 2'],
  ],
  [
    'before he loads its block, which is divided and keeps its number',
    [block('1', 0, 6), block('2', 600, 2, moved), block('2/1', 800, 2, moved)],
    true,
    ['1 6', '2 2', '2 2/1 2'],
  ],
])('a field that the farmer ends %s passes on what grows there', async (when, after, endsBefore, expected) => {
  const { as, update, fields, change, grown } = await farm(`${when.length}.konec@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  for (const year of [2025, 2027]) sow(as, { 1: '105', 2: '260' }, year)
  // In the last row the farmer ends the field before he has loaded the new blocks, so there is no
  // message to take the names from and they are given here. In the other rows those that the
  // update reports are ended.
  const { lost = [] } = endsBefore ? { lost: [{ name: '2' }] } : await update(after)
  // The day before the blocks change, so the old field and its successors meet without a gap or a
  // shared day.
  for (const { name } of lost) change(name, { valid_to: endOfDay('2025-03-09') })
  for (let again = 0; again < 2; again++) {
    expect(await update(after)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    expect(fields().toSorted()).toEqual(expected)
    for (const year of [2025, 2027]) expect(await grown(year)).toEqual([expect.closeTo(6, 1), expect.closeTo(4, 1)])
  }
})

test('a field that the farmer has made and sown himself after one that he has ended keeps its name and crop', async () => {
  const { as, update, fields, change, grown } = await farm('vlastni@farma.cz')
  await update([block('1', 0, 6)])
  const { _id: land_area_id } = as(() => Fields.findOne(ownedWhere()))!
  as(() => FieldCrops.insert({ land_area_id, crop_id: '105', crop_name: 'Ječmen', valid_from: new Date('2024-09-20') }))
  change('1', { valid_to: endOfDay('2025-08-31') })
  const { record } = block('1/1', 0, 3, { PLATNOSTOD: '2025-09-01' })
  const drawn = { polygon: soundOutline(outlineIn(record)!), size: 3, land_area: record, can_update: false }
  // The farmer has drawn this field himself on one half of the old block, from the day after the
  // old one ended. It is already the successor there, so it must not be renamed or given the
  // barley on top of its rape.
  as(() => Fields.insert({ ...drawn, name: 'Pod lesem', valid_from: new Date('2025-09-01') }))
  sow(as, { 'Pod lesem': '260' }, 2026)
  for (let again = 0; again < 2; again++) {
    await update([{ record }, block('1/2', 300, 3, { PLATNOSTOD: '2025-09-01' })])
    // the barley stands on the other half still
    expect([fields(), await grown(2025), await grown(2026)]).toEqual([['1 1/2 3', 'Pod lesem 3'], [6], [3, 3]])
  }
})

const since = (PLATNOSTOD: string) => ({ PLATNOSTOD })
/**
 * The two days on which most cases let the registry change something. The day before each,
 * 2025-03-09 or 2026-03-09, is the last one of a field that ends because of it.
 */
const [spring, next] = [since('2025-03-10'), since('2026-03-10')]
/**
 * A strip that is 1000 m long and lies between two heights, to cut blocks across instead of side
 * by side. tall(5, 0, 50) is 1000 by 50 m, so 5 ha. As it replaces both outline and hectares, the
 * position and size given to block() no longer matter.
 */
const tall = (hectares: number, from: number, to: number, since = next) => ({
  ...since,
  VYMERA: hectares.toFixed(2),
  GEOMETRIE: `POLYGON (${ring(0, from, 1000, to - from)})`,
})
/** Blocks of 6 and 4 ha side by side; in two springs the registry has them otherwise. */
test.each<[string, drawn: string[], springs: PortalBlock[][], fields: string[]]>([
  [
    'leased land is joined to a block under a new code',
    [],
    [[block('1', 0, 6), block('9', 600, 10, spring)]],
    ['1 6', '2 10'],
  ],
  ['leased land is joined to a block with fields of others', [], [[block('9', 0, 15, spring)]], ['1 6', '2 4', '9 5']],
  [
    'leased land is joined to the block of a field that was drawn by hand',
    ['2'],
    [[block('1', 0, 6), block('2', 600, 9, spring)]],
    ['1 6', '2 4', '2 (2) 5'],
  ],
  [
    'a border creeps into a field that was drawn by hand',
    ['2'],
    [
      [block('1', 0, 6.15, spring), block('2', 615, 3.85, spring)],
      [block('1', 0, 6.3, next), block('2', 630, 3.7, next)],
    ],
    ['1 6', '2 4'],
  ],
  [
    'a block that has crept into a field drawn by hand is divided beside it',
    ['2'],
    [
      [block('1', 0, 6.15, spring), block('2', 615, 3.85, spring)],
      [block('1', 0, 5.15, next), block('3', 515, 1, next), block('2', 615, 3.85, spring)],
    ],
    ['1 5.15', '1 3 0.85', '2 4'],
  ],
  [
    'a border moves to it, and land is leased on its other side',
    [],
    [[block('2', 700, 5, spring), block('1', 0, 7, spring)]],
    ['1 6', '2 3', '2 (2) 2', '2 1 1'],
  ],
  [
    'a border moves there and back',
    [],
    [
      [block('1', 0, 5.5, spring), block('2', 550, 4.5, spring)],
      [block('1', 0, 6, next), block('2', 600, 4, next)],
    ],
    ['1 5.5', '1 2 0.5', '2 4'],
  ],
  [
    'a border moves there and nearly back',
    [],
    [
      [block('1', 0, 5.5, spring), block('2', 550, 4.5, spring)],
      [block('1', 0, 5.94, next), block('2', 594, 4.06, next)],
    ],
    ['1 5.5', '1 2 0.44', '2 4.06'],
  ],
  [
    'a border moves there and half of the way back',
    [],
    [
      [block('1', 0, 5, spring), block('2', 500, 5, spring)],
      [block('1', 0, 5.5, next), block('2', 550, 4.5, next)],
    ],
    ['1 5', '1 1 0.5', '1 2 0.5', '2 4'],
  ],
  [
    'a border moves the same way twice',
    [],
    [
      [block('1', 0, 5.5, spring), block('2', 550, 4.5, spring)],
      [block('1', 0, 5, next), block('2', 500, 5, next)],
    ],
    ['1 5', '1 2 0.5', '1 2 (2) 0.5', '2 4'],
  ],
  [
    'blocks are joined, and divided as before',
    [],
    [[block('1', 0, 10, spring)], [block('1', 0, 6, next), block('2', 600, 4, next)]],
    ['1 6', '2 4'],
  ],
  [
    'blocks are joined, and divided beside the former border',
    [],
    [[block('1', 0, 10, spring)], [block('1', 0, 6.1, next), block('3', 610, 3.9, next)]],
    ['1 6.1', '2 3.9'],
  ],
  [
    'blocks are joined, and divided across',
    [],
    [[block('1', 0, 10, spring)], [block('1', 0, 10, tall(5, 0, 50)), block('3', 0, 10, tall(5, 50, 100))]],
    ['1 3', '1 3 3', '2 2', '2 3 2'],
  ],
  [
    'blocks are joined, and a part is given up',
    [],
    [[block('1', 0, 10, spring)], [block('1', 0, 10, tall(7.5, 0, 75))]],
    ['1 4.5', '2 3'],
  ],
  [
    'blocks are joined, and measured larger each spring',
    [],
    [
      [block('1', 0, 10, spring)],
      [block('1', 0, 10, tall(10.3, 0, 103))],
      [block('1', 0, 10, tall(10.6, 0, 106, since('2026-04-10')))],
    ],
    ['1 6.36', '2 4.24'],
  ],
  [
    'blocks are joined, and measured larger, also along a field that was drawn by hand',
    ['1'],
    [[block('1', 0, 10, spring)], [block('1', 0, 10, tall(10.3, 0, 103))]],
    ['1 6', '2 4.12'],
  ],
  [
    'blocks are joined, and their border with another one creeps there and back',
    [],
    [
      [block('1', 0, 10, spring), block('3', 1000, 10, spring)],
      [block('1', 0, 9.8, next), block('3', 980, 10.2, next)],
      [block('1', 0, 10.2, since('2026-04-10')), block('3', 1020, 9.8, since('2026-04-10'))],
    ],
    ['1 6', '2 4.2', '3 9.8'],
  ],
  [
    'a border moves, and one block is measured smaller each spring',
    [],
    [
      [block('1', 0, 7, spring), block('2', 700, 3, spring)],
      [
        block('1', 0, 7, { ...tall(6.79, 0, 97), GEOMETRIE: `POLYGON (${ring(0, 0, 700, 97)})` }),
        block('2', 700, 3, spring),
      ],
    ],
    ['1 5.82', '2 3', '2 1 0.97'],
  ],
  [
    'a border moves over a field, and by a strip over one beside it that was drawn by hand',
    ['1'],
    [
      [block('1', 0, 10, spring), block('9', 1000, 10, spring)],
      [block('1', 0, 5.9, next), block('9', 590, 14.1, next)],
    ],
    ['1 6', '2 4', '9 10'],
  ],
  [
    'a narrow block is leased, and gives most of a strip to the large one beside it',
    [],
    [
      [block('1', 0, 6), block('2', 600, 4), block('9', 1000, 0.5, spring)],
      [block('1', 0, 6), block('2', 600, 4.2, next), block('9', 1020, 0.3, next)],
    ],
    ['1 6', '2 4.2', '9 0.3'],
  ],
])('each piece of land is in one field, which is on its block, when %s', async (how, drawn, springs, expected) => {
  const { as, update, fields, change, grown } = await farm(`${how.length}.jednou@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  // The crop of 2024 was harvested before the first spring and must stay untouched, while that of
  // 2025 stands on 10 March and has to be carried through whatever happens to the blocks then.
  sow(as, { 1: '105', 2: '260' }, 2024)
  sow(as, { 1: '105', 2: '260' }, 2025)
  // Fields drawn by hand keep their outline, so a border that creeps over them must leave them as
  // they are, and what a neighbour really gains has to stop at their edge.
  for (const name of drawn) change(name, { can_update: false })
  // The springs build on each other. When the border moves twice from 600 to 550 to 500 m, field 1
  // gives 0.5 ha each time; the second piece would be called '1 2' as well and therefore gets a
  // (2).
  for (const blocks of springs) {
    const found: string[][] = []
    for (let again = 0; again < 2; again++) {
      // Hectares that the farm has really gained or lost may be reported in some rows and are set
      // aside. Anything else, such as a lost or a kept field, would show up in the rest and fail
      // the comparison.
      const { more: _more, less: _less, ...leftOut } = await update(blocks)
      expect(leftOut).toEqual({ blocks: 0, hectares: 0, missing: 0 })
      found.push(fields())
    }
    // Compares the second load with the first one of the same spring. A wrong final state could
    // otherwise hide that the land only settles after several updates.
    expect(found[1]).toEqual(found[0])
  }
  // Sizes on a joined block grow in proportion: from 10 to 10.6 ha the fields of 6 and 4 become
  // 6.36 and 4.24. If the first one is drawn by hand and the block grows by 3 %, it stays at 6 and
  // only the other becomes 4.12.
  expect(fields()).toEqual(expected)
  expect(await grown(2024)).toEqual([expect.closeTo(6, 1), expect.closeTo(4, 1)])
  const on = as(() =>
    Fields.find(currentLand()).map(({ polygon, land_area }) => [polygon!, land_area!.IDDPB!] as const),
  )
  // Right sizes could still lie in the wrong place. Each field must therefore lie within the block
  // that it names, and that block is looked up by its id among those stored.
  for (const [land, iddpb] of on)
    expect(isWithin(land, as(() => EagriLandAreas.findEagriLandAreaByIDDPB(iddpb))!.polygon!)).toBe(true)
})

// First a strip 50 m wide goes from field 1 to block 2, then block 2 is cut lengthwise into two
// halves. The strip and field 2 both lie across the new border, so each falls into two.
test('a strip that a neighbour got keeps its crop when its new block is divided', async () => {
  const { as, update, fields, change, grown } = await farm('prouzek@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 6)])
  for (const year of [2025, 2027]) sow(as, { 1: '105', 2: '260' }, year)
  await update([block('1', 0, 5.5, spring), block('2', 550, 6.5, spring)])
  // Both halves run from 550 to 1200 m and are 50 m high: 650 by 50 m are 3.25 ha.
  const half = (from: number) => ({
    ...next,
    VYMERA: '3.25',
    GEOMETRIE: `POLYGON (${ring(550, from, 650, 50)})`,
  })
  const divided = [block('1', 0, 5.5, spring), block('2/1', 550, 3.25, half(0)), block('2/2', 550, 3.25, half(50))]
  const { lost = [] } = await update(divided)
  for (const { name } of lost) change(name, { valid_to: new Date() })
  for (let again = 0; again < 2; again++) {
    expect(await update(divided)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    // Field 1, two pieces of its strip and two of field 2. The strip's pieces have only a quarter
    // of a hectare, yet they must survive, or the crop of field 1 would fall from 6 to 5.5 ha.
    expect(fields()).toHaveLength(5)
    for (const year of [2025, 2027]) expect(await grown(year)).toEqual([expect.closeTo(6, 1), expect.closeTo(6, 1)])
  }
})

test('a field that was drawn by hand may end when its own block was divided, not when a border came over it before', async () => {
  const { update, change } = await farm('driv@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  change('2', { can_update: false })
  await update([block('1', 0, 7, spring), block('2', 700, 3, spring)])
  const divided = [block('1', 0, 7, spring), block('2/1', 700, 1.5, next), block('2/2', 850, 1.5, next)]
  // The border came over the drawn field in 2025, but until 2026-03-09 its own block was still
  // there. Ending it in 2025 would give away a year in which the farmer had the land.
  expect(await update(divided)).toMatchObject({ lost: [{ name: '2', until: '2026-03-09' }] })
})

test('a field that is not ended yet keeps its land when one of its new blocks gets land of a neighbour', async () => {
  const { as, update, fields, change, grown } = await farm('pozde@farma.cz')
  await update([block('1', 0, 4), block('2', 400, 4)])
  for (const year of [2025, 2027]) sow(as, { 1: '105', 2: '260' }, year)
  await update([block('1/1', 0, 2, spring), block('1/2', 200, 2, spring), block('2', 400, 4)])
  const after = [block('1/1', 0, 2, spring), block('2', 650, 1.5, next), block('1/2', 200, 4.5, next)]
  expect(await update(after)).toMatchObject({ lost: [{ name: '1' }] })
  // Field 1 is reported but not ended, so it keeps its 4 ha although block 1/2 now reaches from
  // 200 to 650 m. Field 2 had the metres 400 to 800: 1.5 ha stay with it, and the 2.5 ha up to 650
  // go on as a piece on 1/2.
  expect(fields()).toEqual(['1 4', '2 1.5', expect.stringMatching(/^2 1\/2 2.5/)])
  change('1', { valid_to: endOfDay('2025-03-09') })
  for (let again = 0; again < 2; again++) {
    await update(after)
    expect(fields()).toHaveLength(4)
    for (const year of [2025, 2027]) expect(await grown(year)).toEqual([expect.closeTo(4, 1), expect.closeTo(4, 1)])
  }
})

test.each([
  ['most', 8, '1/2 6'],
  ['little', 3, '1/2 1'],
])(
  'a new block that has %s of its land beside a field which is not ended yet has a new one there, also when one block comes later',
  async (much, hectares, made) => {
    const { update, fields, change } = await farm(`${much}.dvakrat@farma.cz`)
    await update([block('1', 0, 6)])
    // Block 1/2 begins at 400 m, under the old field, which reaches to 600 m. With 8 ha it ends at
    // 1200 m, so 6 ha are new land; with 3 ha it ends at 700 m, and 1 ha is new. That part can
    // become a field at once, whether or not the rest has been settled.
    const [half, joined] = [block('1/1', 0, 4, spring), block('1/2', 400, hectares, spring)]
    // The first time the other half can't be read, the second time both can. The new field must
    // come out the same, and not a second time when the missing block arrives.
    for (const fails of [{ fails: new Error('socket hang up') }, {}]) {
      await update([{ ...half, ...fails }, joined])
      expect(fields()).toEqual(['1 6', made])
    }
    change('1', { valid_to: endOfDay('2025-03-09') })
    await update([half, joined])
    // Ending the old field frees its own land alone: 4 ha on 1/1 and the 2 ha between 400 and 600
    // m on 1/2. The field that was made earlier stays as it was beside them.
    expect(fields()).toEqual(['1 1/1 4', '1 1/2 2', made])
  },
)

test('a field that was made of one on a lost block since may end today', async () => {
  const { update, change } = await farm('delenoztracene@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  // The field begins only tomorrow, as one does that was made from another field today.
  change('1', { valid_from: addDays(startOfDay(new Date()), 1) })
  const { lost } = await update([block('2', 600, 4)])
  // toEqual would show any further key with a value, so this entry names no day until which the
  // field had its land; it says only that it should be ended.
  expect(lost).toEqual([{ field: expect.any(String), name: '1', hectares: 6, mend: 'end' }])
})

// Field 1 is archived, and field 2 has 6 ha from 400 m on without naming a block. Block 2 then
// starts at 300 m: that one hectare is a field of its own and isn't added to the drawn one, and
// when block 1 covers all 1000 m nothing more is made.
test('a field that has a part of its block gets nothing of what the farmer has archived there', async () => {
  const { update, fields, change } = await farm('castbloku@farma.cz')
  await update([block('1', 0, 4), block('2', 400, 6)])
  change('1', { archived: new Date() })
  change('2', { land_area: {}, can_update: false })
  for (const blocks of [[block('1', 0, 3, spring), block('2', 300, 7, spring)], [block('1', 0, 10, next)]])
    for (let again = 0; again < 2; again++) {
      await update(blocks)
      expect(fields()).toEqual(['2 6', '2 1'])
    }
})

test('a field that goes on tomorrow may be divided once more today', async () => {
  const { as, update, change, grown } = await farm('dvakratdnes@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 6)])
  const year = new Date().getFullYear() + 1
  sow(as, { 1: '105', 2: '105' }, year)
  // The last day is today, so what goes on from this field begins tomorrow. The second division
  // happens while those successors haven't started yet.
  change('1', { valid_to: endOfDay(new Date()) })
  const today = since(dayOf(new Date()))
  await update([block('1', 0, 4, today), block('2', 400, 8, today)])
  const divided = [block('1', 0, 2, today), block('1/2', 200, 2, today), block('2', 400, 8, today)]
  for (let again = 0; again < 2; again++) {
    await update(divided)
    // Asks for the land of tomorrow, as the successors aren't current before that. Read the
    // expected rows as name and size: '1 2' is field "1" with 2 ha, while '1 2 2' is field "1 2",
    // its piece on block 2.
    const there = as(() => Fields.find({ $and: [currentLand(addDays(new Date(), 1))] }, { sort: { name: 1 } }).fetch())
    expect(there.map(({ name, size = 0 }) => `${name} ${round(size, 2)}`)).toEqual(['1 2', '1 1/2 2', '1 2 2', '2 6'])
    expect(await grown(year)).toEqual([expect.closeTo(12, 2)])
  }
})

// Field 2 lies from 600 to 1000 m, on both sides of the new border at 800 m. It still counts
// today, and its successors come tomorrow, so its land looks free to a careless search. Field 1
// must not grow from 6 to 8 ha to fill block 1/1.
test('what goes on tomorrow from a field that the farmer ends today is not its neighbour’s', async () => {
  const { update, fields, change } = await farm('zitra@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  await update([block('1', 0, 10, spring)])
  const divided = [block('1/1', 0, 8, next), block('1/2', 800, 2, next)]
  expect(await update(divided)).toMatchObject({ lost: [{ name: '2' }] })
  change('2', { valid_to: endOfDay(new Date()) })
  for (let again = 0; again < 2; again++) {
    await update(divided)
    expect(fields()).toEqual(['1 6', '2 4'])
  }
})

const byNow = { valid_to: endOfDay('2025-10-31') }
test.each<[string, hectares: number[], change: Record<string, unknown>]>([
  ['ended', [6, 4], byNow],
  ['archived', [6, 4], { archived: new Date() }],
  ['ended, a small one', [19.1, 0.9], byNow],
  ['archived, a small one between others', [10, 0.9, 9.1], { archived: new Date() }],
])('a field on joined land that the farmer has %s, is not given to the one beside it', async (how, sizes, over) => {
  const { as, update, fields, change, grown } = await farm(`${how.length}.spojeni@farma.cz`)
  // The sum of the widths of the fields before this one. For sizes 10, 0.9 and 9.1 the third
  // begins at 1090 m; called with the number of fields, it gives the width of the whole joined
  // block.
  const east = (i: number) => sizes.slice(0, i).reduce((sum, size) => sum + size * 100, 0)
  await update(sizes.map((size, i) => block(String(i + 1), east(i), size)))
  for (const year of [2025, 2026]) sow(as, { 1: '105', 2: '260' }, year)
  const whole = east(sizes.length) / 100
  const joined = [block('1', 0, whole, spring)]
  await update(joined)
  change('2', over)
  const found = async () => [fields(), await grown(2025), await grown(2026)]
  // Taken after the farmer has ended or archived the field but before the next load. Updates must
  // leave land and harvests exactly so, also for a small field, whose 0.9 ha could pass for a
  // correction of its neighbour's border.
  const before = await found()
  for (let again = 0; again < 2; again++) {
    await update(joined)
    expect(await found()).toEqual(before)
  }
})

test('land that the farmer has given up, and the registry too, is in a field again when he leases it anew', async () => {
  const { update, fields, change } = await farm('znovupacht@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  await update([block('1', 0, 10, spring)])
  change('2', byNow)
  // This load makes the difference: the registry gives the land up as well. When the block is back
  // at 10 ha after that, it counts as leased anew, and the field that is left there takes all of
  // it.
  await update([block('1', 0, 6, next)])
  for (let again = 0; again < 2; again++) {
    await update([block('1', 0, 10, since('2026-04-10'))])
    expect(fields()).toEqual(['1 10'])
  }
})

test('a leased block that both the farmer and the registry have given up is a field again when he leases it anew', async () => {
  const { as, update, fields, change } = await farm('znovublok@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  await update([block('1', 0, 6)])
  change('2', { valid_to: endOfDay('2024-09-30') })
  for (let again = 0; again < 2; again++) {
    await update([block('1', 0, 6), block('2', 600, 4, spring)])
    expect(fields()).toEqual(['1 6', '2 4'])
    // The first number of landOn() is the farm's own land of the day. The field had ended in
    // September 2024 and comes back on 10 March 2025, so the day before that there are only the 6
    // ha of the neighbour.
    expect(['2025-03-09', '2025-03-10'].map(day => landOn(as, day)[0]![0])).toEqual([6, 10])
  }
})

test.each([
  ['after a year', false],
  ['twice, and was archived in between,', true],
])('a field whose land comes back %s has its name again, and nothing that grew there before', async (_, isTwice) => {
  const { as, update, fields, grown } = await farm(`porocevpachtu.${isTwice}@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '2' })))!
  const wheat = { crop_id: '2', crop_name: 'Pšenice', valid_from: new Date('2023-10-01') }
  as(() => {
    const ended = { valid_to: endOfDay('2024-09-30') }
    // The new name was given by the farmer and appears nowhere in the registry. Finding it again
    // on the returned land proves that this goes on from the old field instead of starting as a
    // new one called 2.
    Fields.update(_id, { $set: { name: 'Za humny', ...ended } })
    FieldCrops.insert({ ...wheat, land_area_id: _id })
    // drawn elsewhere, and on no block
    const polygon = soundOutline(outlineIn(block('', 5000, 3).record)!)
    // Another ended field of the farm, far off and on no block. It must not be taken for the
    // predecessor of the land that comes back.
    Fields.insert({ name: 'U lesa', size: 3, polygon, can_update: false, valid_from: wheat.valid_from, ...ended })
  })
  await update([block('1', 0, 6)])
  const ofToday = () => as(() => Fields.find(ownedWhere({ ...alive, previous_field_id: _id })).fetch())
  if (isTwice) {
    await update([block('1', 0, 6), block('2', 600, 4, spring)])
    await update([block('1', 0, 6)])
    as(() => Fields.archiveFields(ofToday().map(field => field._id)))
  }
  for (let again = 0; again < 2; again++) {
    await update([block('1', 0, 6), block('2', 600, 4, since('2025-09-30'))])
    expect(fields()).toEqual(['1 6', 'Za humny 4'])
    expect(ofToday()).toHaveLength(1)
    // The wheat was entered without a last day, so it would seem to stand for ever. The land was
    // gone from October 2024 to September 2025, and across such a gap no crop may be carried on.
    expect(await grown(2026)).toEqual([])
  }
})

test('of a field whose block is lost twice before the harvest, and comes back in two pieces, the wheat counts once', async () => {
  const { as, update, fields, grown } = await farm('dvakrat@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '2' })))!
  const wheat = { crop_id: '2', crop_name: 'Pšenice', valid_from: new Date('2024-10-01') }
  as(() => FieldCrops.insert({ ...wheat, land_area_id: _id }))
  as(() => Fields.update(_id, { $set: { valid_to: endOfDay('2025-03-01') } }))
  await update([block('1', 0, 6)])
  await update([block('1', 0, 6), block('2', 600, 4, spring)])
  expect(await grown(2025)).toEqual([4])
  await update([block('1', 0, 6)])
  as(() => Fields.archiveFields(Fields.find(ownedWhere({ previous_field_id: _id })).map(field => field._id)))
  // The old field ended on 1 March and its successor is archived, so for the harvest of 2025 the
  // wheat has no land for the moment. The next load brings the land back in two pieces.
  expect(await grown(2025)).toEqual([])
  const inApril = since('2025-04-10')
  await update([block('1', 0, 6), block('2', 600, 2, inApril), block('3', 800, 2, inApril)])
  expect(fields()).toEqual(['1 6', '2 2', '3 2'])
  const pieces = as(() => Fields.find(ownedWhere({ ...alive, size: 2 })).fetch())
  for (const { _id: land_area_id } of pieces) as(() => FieldCrops.insert({ ...wheat, land_area_id }))
  // Each piece has 2 ha and the same wheat as the field before it. Counting the former field or
  // the archived successor beside them would make it 8 or more.
  expect(await grown(2025)).toEqual([4])
})

const endsToday = { valid_to: endOfDay(new Date()) }
/**
 * Archiving is used by some farmers in place of ending a field. The time is the end of today, in
 * line with the one above, so both sets of rows treat today as the last day.
 */
const archivedToday = { archived: endOfDay(new Date()) }
/**
 * Six days ago, counted from the day of the run. A block that returns with this date overlaps the
 * days on which the farm still had its old field.
 */
const lastWeek = since(dayOf(addDays(new Date(), -6)))
const backLastWeek = [block('1', 0, 6), block('2', 600, 4, lastWeek)]
test.each<[string, over: Record<string, unknown>, back: PortalBlock[], first?: Choices]>([
  ['he ended it as told', endsToday, backLastWeek],
  ['its record never ended', endsToday, [block('1', 0, 6), block('2', 600, 4)]],
  ['fields were left as they are first', endsToday, backLastWeek, { avoidSyncFields: true }],
  ['it is in another block', endsToday, [block('1', 0, 10, lastWeek)]],
  ['he had ended it before', byNow, [block('1', 0, 6), block('2', 600, 4)]],
  ['he archived it in place of that', archivedToday, backLastWeek],
  ['he archived it, and its record never ended', archivedToday, [block('1', 0, 6), block('2', 600, 4)]],
  ['he archived it, and it is in another block', archivedToday, [block('1', 0, 10, lastWeek)]],
])(
  'a lost block that the registry gives back from an earlier day on is in one field each day: %s',
  async (how, over, back, first = {}) => {
    const { as, update, change } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4)])
    await update([block('1', 0, 6)])
    change('2', over)
    // The given choice is used for the first load only; the two after it are ordinary ones and
    // have to reach a stable state from wherever the first one has left things.
    for (const choices of [first, {}, {}]) await update(back, undefined, choices)
    const days = [-3, 0, 1, 200].map(days => dayOf(addDays(new Date(), days)))
    // Three days ago, today, tomorrow and in 200 days there must be 10 ha. A day with 6 would be a
    // gap between the old field and the returned one, and a day with 14 would have both of them.
    expect(days.map(day => landOn(as, day)[0]![0])).toEqual([10, 10, 10, 10])
  },
)

test('a border that moves twice on the day on which a field ends leaves none of its land to nobody', async () => {
  const { as, update, change } = await farm('dvakrat.hranice@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 6)])
  change('1', endsToday)
  const today = since(dayOf(new Date()))
  // The border goes to 400 and then to 200 m on one day. The successors of field 1 begin tomorrow,
  // and the second move has to change them although they haven't started; the blocks have 12 ha
  // together after each move.
  for (const left of [4, 2]) {
    await update([block('1', 0, left, today), block('2', left * 100, 12 - left, today)])
    expect(landOn(as, dayOf(addDays(new Date(), 1)))[0]![0]).toBeCloseTo(12, 1)
  }
})

test('a field that was divided by mistake goes on too when the registry gives its lost block back', async () => {
  const { as, update, fields, change } = await farm('omylem@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  const { _id: previous_field_id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere({ name: '2' })))!
  // A part that began yesterday and is archived already: what is left when the farmer divides a
  // field and takes that back. It names the field as its predecessor and could be mistaken for the
  // one in which the land goes on.
  const takenBack = { valid_from: addDays(new Date(), -1), archived: new Date() }
  as(() => Fields.insert({ ...whole, name: 'part', previous_field_id, ...takenBack }))
  await update([block('1', 0, 6)])
  change('2', endsToday)
  await update(backLastWeek)
  expect(fields()).toEqual(['1 6', '2 4'])
  // The field itself goes on, without a last day. Making a new field would also give the right
  // list of names and sizes, so the end is checked on the original record.
  expect(as(() => Fields.findOne(previous_field_id))!.valid_to).toBeUndefined()
})

// The drawn field reaches from 0 to 500 m and belongs to block 1/1, while block 1/2 starts at 300
// m. When that returns, two thirds of it are already covered, and only the last hectare becomes a
// field.
test('of a block that comes back under a field drawn by hand, which names another one, the rest is a field too', async () => {
  const { as, update, fields } = await farm('zbylopole@farma.cz')
  await update([block('1', 0, 6)])
  const [first, second] = [block('1/1', 0, 3), block('1/2', 300, 3)]
  await update([first, second])
  const { _id } = as(() => Fields.findOne(ownedWhere()))!
  const polygon = soundOutline(outlineIn(block('x', 0, 5).record)!)
  await as(() => FieldsApi.updateFieldGeometryPath.call({ _id, polygon }))
  await update([first])
  for (let again = 0; again < 2; again++) {
    await update([first, block('1/2', 300, 3, lastWeek)])
    expect(fields()).toEqual(['1 5', '1/2 1'])
  }
})

test('a block that comes back was not on the farm’s list meanwhile', async () => {
  const { as, update } = await farm('mezera@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  await update([block('1', 0, 6)])
  const back = dayOf(addDays(new Date(), 100))
  const there = block('2', 600, 4, since(back))
  const { GEOMETRIE: _, ...record } = there.record
  // the block itself was there all the time
  const told = [{ ...record, PLATNOSTOD: '2020-01-01', PLATNOSTDO: dayOf(addDays(startOfDay(back), -1)) }, record]
  for (const more of [{}, { versions: told }, { versions: told }]) {
    await update([block('1', 0, 6), { ...there, ...more }])
    const { land_area_hist: versions = [] } = as(() => EagriLandAreas.findOne(ownedWhere({ 'land_area.ZKOD': '2' })))!
    // The first version ends today, when the block was missing from the list, and the second
    // begins with its return in a hundred days. That must hold with no versions told as well as
    // with them, and on repeating.
    expect(versions.map(({ PLATNOSTOD, PLATNOSTDO }) => [PLATNOSTOD, PLATNOSTDO])).toEqual([
      ['2020-01-01', dayOf(new Date())],
      [back, undefined],
    ])
  }
})

test.each([
  ['ended', byNow],
  ['archived', { archived: new Date() }],
])(
  'a field in place of one that the farmer has %s has all of its block, however that is measured',
  async (how, over) => {
    const { as, update, fields, change } = await farm(`${how}.misto@farma.cz`)
    await update([block('1', 0, 6)])
    const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere()))!
    change('1', over)
    as(() => Fields.insert({ ...whole, name: 'Nové', valid_from: new Date('2025-11-01') }))
    // Dates the new field back by its creation day, so that it isn't taken for one that was
    // entered only just now.
    change('Nové', longAgo)
    // Down to 5 ha and up to 6 again. The field that was ended or archived covers the same metres,
    // and its land must not be held back from the new one when the block grows.
    for (const hectares of [5, 6]) {
      await update([block('1', 0, hectares, next)])
      expect(fields()).toEqual([`Nové ${hectares}`])
    }
  },
)

test('a field that stays as it was while its block is divided has all of its land in that season too', async () => {
  const { as, update, grown } = await farm('rozdeleni@farma.cz')
  await update([block('1', 0, 6)])
  sow(as, { 1: '105' }, 2025)
  await update([block('1/1', 0, 2, spring), block('1/2', 200, 4, spring)])
  for (let again = 0; again < 2; again++) {
    // Field 1 was never ended, so it is still one field of 6 ha while the registry had two blocks
    // in 2025. The crop of that season has to count all of it and not just the 4 ha that lay on
    // block 1/2.
    await update([block('1/2', 0, 6, next)])
    expect(await grown(2025)).toEqual([6])
  }
})

test.each([
  ['first', 0, 'field'],
  ['last', 1, 'field'],
  ['first', 0, 'group'],
  ['last', 1, 'group'],
])('the half of a block that gets a new number, and is read %s, goes on as the field did', async (order, at, sown) => {
  const { as, update, fields, grown } = await farm(`${order}.pulka.${sown}@farma.cz`)
  await update([block('1', 0, 6)])
  const { _id: land_area_id } = as(() => Fields.findOne(ownedWhere()))!
  as(() => {
    Fields.update(land_area_id, { $set: { name: 'Za humny' } })
    const group = () =>
      FieldsGroups.insert({ name: 'Hon', land_areas: [{ land_area_id, covered_area: 6 }], covered_area: 6 })
    // The crop hangs either on the field itself or on a group that has this field as its only
    // member. Both ways must arrive at the same 6 ha after the division.
    const place = sown === 'group' ? { land_areas_group_id: group() } : { land_area_id }
    FieldCrops.insert({ ...place, crop_id: '105', crop_name: 'Ječmen', valid_from: new Date('2024-09-20') })
  })
  const since = { PLATNOSTOD: '2025-03-10' }
  const crops = [{ id: 'x', crop: '101', from: new Date('2025-01-01') }]
  const divided = [block('1', 0, 4, since)]
  // splice puts the new half before or after the one that keeps its number. It also declares a
  // crop that isn't the one in the field; as grown() stays a single entry of 6 ha, the farmer's
  // own crop wins there.
  divided.splice(at, 0, { ...block('1/2', 400, 2, since), crops })
  for (let again = 0; again < 2; again++) {
    expect(await update(divided)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    expect(fields()).toEqual(['Za humny 4', 'Za humny 1/2 2'])
    expect(await grown(2025)).toEqual([6])
    // what was done for the whole is known to both
    expect(as(() => Fields.find(ownedWhere({ previous_field_id: land_area_id })).count())).toBe(2)
  }
  await update([block('1', 0, 4, since), block('1/2', 400, 1), block('1/3', 500, 1)])
  expect(fields()).toEqual(['Za humny 4', 'Za humny 1/2 1', 'Za humny 1/3 1'])
})

/**
 * A crop in the form in which the portal tells it, with whole days: from the first moment of its
 * first day to the last moment of its last one. Without `to` it has no end.
 */
const declared = (id: string, crop: string, from: string, to?: string) => ({
  id,
  crop,
  from: startOfDay(from),
  ...(to && { to: endOfDay(to) }),
})
const [meadow, wheat] = [declared('m', '426', '2015-01-01'), declared('w', '105', '2024-09-20', '2025-08-10')]
// `was` is the crop of the whole block, `part` that of the 2 ha which become 1/2. Expected are the
// crops on 1 May and on 1 November 2025, the larger part first. For the rape until 30 September
// that gives 426 and 260 in May and only the meadow in November.
test.each<[string, code: string, was: typeof meadow, part: typeof meadow, grown: string[][]]>([
  ['ploughed up', '1', meadow, declared('p', '260', '2025-03-10', '2025-09-30'), [['426', '260'], ['426']]],
  [
    'ploughed up, with new numbers',
    '1/1',
    meadow,
    declared('p', '260', '2025-03-10'),
    [
      ['426', '260'],
      ['426', '260'],
    ],
  ],
  [
    'ploughed up in autumn',
    '1',
    meadow,
    declared('p', '260', '2025-09-10'),
    [
      ['426', '426'],
      ['426', '260'],
    ],
  ],
  ['grassed down', '1', wheat, declared('p', '426', '2025-03-10'), [['105', '426'], ['426']]],
  ['sown otherwise', '1', wheat, declared('p', '260', '2024-09-20', '2025-08-10'), [['105', '260'], []]],
  ['sown alike', '1', wheat, declared('p', '105', '2025-03-10', '2025-08-10'), [['105', '105'], []]],
])('a part of a block that is %s has the crop that is declared for it', async (how, code, was, part, expected) => {
  const { as, update, change } = await farm(`${how.replace(/\W/g, '')}.cast@farma.cz`)
  await update([{ ...block('1', 0, 6), crops: [was] }])
  const divided = [
    { ...block(code, 0, 4, spring), crops: [was] },
    { ...block('1/2', 400, 2, spring), crops: [part] },
  ]
  const { lost = [] } = await update(divided)
  // Only with new numbers for both parts is the field reported as lost and has to be ended. Where
  // one part keeps the number 1, the list is empty and the land goes on without the farmer.
  for (const { name } of lost) change(name, { valid_to: endOfDay('2025-03-09') })
  const growing = (day: string) =>
    as(() =>
      Fields.find(currentLand(new Date(day)), { sort: { size: -1 } })
        .fetch()
        .flatMap(({ _id }) =>
          FieldCrops.findByLandAreaIdWithGroups(_id, new Date(day), new Date(day)).map(({ crop_id }) => crop_id),
        ),
    )
  for (let again = 0; again < 2; again++) {
    await update(divided)
    expect([growing('2025-05-01'), growing('2025-11-01')]).toEqual(expected)
  }
})

/**
 * Both have the id w: the same crop before and after the registry has learned its last day. The
 * rape begins on 21 August 2025, the day after that.
 */
const [openWheat, reaped] = [declared('w', '105', '2024-09-20'), declared('w', '105', '2024-09-20', '2025-08-20')]
const rape = declared('r', '260', '2025-08-21')
// A crop is first declared without an end. Afterwards it has to be the same single record with its
// last day set, whether the registry keeps its id, changes it, or tells the crop twice for two
// halves of the block, and in whatever order it lists them.
test.each<[string, is: (typeof rape)[], expected: string[]]>([
  ['ends it and tells the next one', [reaped, rape], ['105 –2025-08-20', '260']],
  ['tells the next one before it', [rape, reaped], ['105 –2025-08-20', '260']],
  ['calls it otherwise', [{ ...reaped, id: 'w2' }, rape], ['105 –2025-08-20', '260']],
  ['tells it of each half of the block', [openWheat, { ...openWheat, id: 'w2' }], ['105']],
])('a crop without an end is right after one update when the registry %s', async (how, is, expected) => {
  const { as, update } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
  await update([{ ...block('1', 0, 6), crops: [openWheat] }])
  for (let again = 0; again < 2; again++) {
    await update([{ ...block('1', 0, 6), crops: is }])
    const grown = as(() => FieldCrops.find(ownedWhere({ archived: null }), { sort: { valid_from: 1 } }).fetch())
    expect(grown.map(({ crop_id, valid_to }) => crop_id + (valid_to ? ` –${dayOf(valid_to)}` : ''))).toEqual(expected)
  }
})

const frozen = { valid_to: endOfDay('2025-02-28') }
const harvest = { valid_from: startOfDay('2024-09-25'), valid_to: endOfDay('2025-07-15') }
const isRape = { crop_id: '260', crop_name: 'Řepka' }
const isMaize = { crop_id: '433', crop_name: 'Kukuřice', valid_from: startOfDay('2025-04-25') }
// The columns are the crop first declared, what the farmer changes in it, and the code and crop of
// the next loads. What he has changed stays, and the rest still follows the registry: with the
// last day set to 28 February and the crop corrected from 105 to 96, the result is 96 until 28
// February.
test.each<[string, was: typeof rape, own: Record<string, unknown>, code: string, is: typeof rape, expected: string]>([
  ['a crop that has got its end', openWheat, isRape, '1', reaped, '260 Řepka 2024-09-20 –2025-08-20'],
  ['a crop under a new number', reaped, isRape, '2', { ...reaped, id: 'w2' }, '260 Řepka 2024-09-20 –2025-08-20'],
  ['the last day of what froze', openWheat, frozen, '1', reaped, '105 ... 2024-09-20 –2025-02-28'],
  ['maize, which stands longer than the wheat', openWheat, isMaize, '1', reaped, '433 Kukuřice 2025-04-25 –2025-12-31'],
  ['both days', reaped, harvest, '2', { ...reaped, id: 'w2' }, '105 ... 2024-09-25 –2025-07-15'],
  [
    'a crop, though another one is declared now',
    reaped,
    isRape,
    '1',
    { ...reaped, crop: '96' },
    '260 Řepka 2024-09-20 –2025-08-20',
  ],
  [
    'the last day, though another crop is',
    reaped,
    frozen,
    '1',
    { ...reaped, crop: '96' },
    '96 ... 2024-09-20 –2025-02-28',
  ],
  [
    'a last day before the new first one',
    reaped,
    frozen,
    '1',
    declared('w', '105', '2025-03-10'),
    '105 ... 2024-09-20 –2025-02-28',
  ],
  ['nothing', reaped, {}, '1', declared('w', '96', '2024-09-22', '2025-08-01'), '96 ... 2024-09-22 –2025-08-01'],
])('what the farmer has put right of a declared crop stays: %s', async (what, was, own, code, is, expected) => {
  const { as, update } = await farm(`${what.replace(/\W/g, '')}.opraveno@farma.cz`)
  await update([{ ...block('1', 0, 6), crops: [was] }])
  // An empty query besides the owner reaches the one crop there is, the one that the first load
  // has written. It is changed in place, so the later loads must see the difference between this
  // and what was declared.
  as(() => FieldCrops.update(ownedWhere({}), { $set: own }))
  for (let again = 0; again < 2; again++) {
    await update([{ ...block(code, 0, 6), crops: [is] }])
    const grown = as(() => FieldCrops.find(ownedWhere({ archived: null })).fetch())
    expect(
      grown.map(crop => `${crop.crop_id} ${crop.crop_name} ${dayOf(crop.valid_from)} –${dayOf(crop.valid_to)}`),
    ).toEqual([expected])
  }
})

// The registry moves the first day of the wheat from 20 September to 15 August 2024. If barley
// stands until 31 August, the wheat can begin only on 1 September; if the same load shortens the
// barley to 10 August, the new day is free and is taken as it is.
test.each([
  ['after one that the farmer has entered', '2024-08-15', undefined, ['2024-09-01']],
  ['after one that is declared', '2024-08-15', ['2024-08-31'], ['2024-09-01']],
  ['after one whose end is corrected too', '2024-08-15', ['2024-08-31', '2024-08-10'], ['2024-08-15']],
])('a declared crop whose first day is corrected has room on its field: %s', async (what, from, ends, expected) => {
  const { as, update } = await farm(`${what.replace(/\W/g, '')}.drive@farma.cz`)
  const barley = (end: string) => declared('b', '96', '2024-03-10', end)
  await update([
    { ...block('1', 0, 6), crops: [declared('w', '105', '2024-09-20'), ...(ends ? [barley(ends[0]!)] : [])] },
  ])
  const own = { crop_id: '96', valid_from: startOfDay('2024-03-10'), valid_to: endOfDay('2024-08-31') }
  if (!ends) as(() => FieldCrops.insert({ ...own, land_area_id: Fields.findOne(ownedWhere())!._id }))
  for (let again = 0; again < 2; again++) {
    // The last entry is the corrected end of the barley. With a single entry it is the same as in
    // the first load, and without any the barley is the farmer's own and isn't declared at all.
    const now = [declared('w', '105', from), ...(ends ? [barley(ends.at(-1)!)] : [])]
    await update([{ ...block('1', 0, 6), crops: now }])
    const wheat = as(() => FieldCrops.find(ownedWhere({ archived: null, crop_id: '105' })).fetch())
    expect(wheat.map(({ valid_from }) => dayOf(valid_from))).toEqual(expected)
  }
})

// The farmer has corrected the crop on the undivided field: another crop, an earlier end, or none
// sown. The parts are then declared with the uncorrected wheat under new ids, so the correction
// must be known from the old field and not from the id of the crop.
test.each<[string, code: string, own: Record<string, unknown>, grown: string[]]>([
  ['a crop', '1', isRape, ['260', '260']],
  ['a crop, with new numbers', '1/1', isRape, ['260', '260']],
  ['that it froze', '1', frozen, []],
  ['that it froze, with new numbers', '1/1', frozen, []],
  ['that it was not sown', '1', { archived: new Date('2025-02-28') }, []],
  ['that it was not sown, with new numbers', '1/1', { archived: new Date('2025-02-28') }, []],
  ['nothing', '1', {}, ['105', '105']],
])(
  'what the farmer has put right before a block is divided is so on its parts: %s',
  async (what, code, own, expected) => {
    const { as, update, change } = await farm(`${what.replace(/\W/g, '')}.dilu@farma.cz`)
    await update([{ ...block('1', 0, 6), crops: [wheat] }])
    as(() => FieldCrops.update(ownedWhere({}), { $set: own }))
    const divided = [
      { ...block(code, 0, 4, spring), crops: [{ ...wheat, id: 'w1' }] },
      { ...block('1/2', 400, 2, spring), crops: [{ ...wheat, id: 'w2' }] },
    ]
    const { lost = [] } = await update(divided)
    for (const { name } of lost) change(name, { valid_to: endOfDay('2025-03-09') })
    // One more round than usual, since the first of them may only now make the parts, after the
    // field was ended. From there on two loads must leave them alone.
    for (let again = 0; again < 3; again++) {
      await update(divided)
      const parts = as(() => Fields.find(currentLand()).map(({ _id }) => _id))
      expect(parts).toHaveLength(2)
      const grown = as(() => FieldCrops.find({ land_area_id: { $in: parts }, archived: null }).fetch())
      expect(grown.map(({ crop_id }) => crop_id)).toEqual(expected)
    }
  },
)

const [openBarley, laterWheat] = [declared('b', '96', '2024-09-15'), declared('w2', '105', '2024-09-25')]
// Two fields with crops of their own come onto one block, and what is followed here is the smaller
// one. Rape from 21 August 2025 ends its barley on the 20th, maize from April 2026 ends it with
// the year 2025, and a crop that the farmer has changed stays open and lets nothing follow.
test.each<[string, other: typeof rape, own: Record<string, unknown>, is: (typeof rape)[], expected: string[]]>([
  ['the rape that follows both their crops', openBarley, {}, [rape], ['96 –2025-08-20', '260']],
  ['rape after wheat that was sown on two days', laterWheat, {}, [reaped, rape], ['105 –2025-08-20', '260']],
  ['maize after the winter', openBarley, {}, [declared('k', '29', '2026-04-20')], ['96 –2025-12-31', '29']],
  ['what the farmer has sown himself', openBarley, { crop_id: '97' }, [rape], ['97']],
  ['barley, though the register calls all of it wheat', openBarley, {}, [openWheat], ['96']],
])('the second field of a joined block has %s', async (how, other, own, is, expected) => {
  const { as, update } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
  await update([
    { ...block('1', 0, 6), crops: [openWheat] },
    { ...block('2', 600, 4), crops: [other] },
  ])
  const { _id: land_area_id } = as(() => Fields.findOne(ownedWhere({ size: { $lt: 5 } }))!)
  as(() => FieldCrops.update(ownedWhere({ land_area_id }), { $set: own }))
  const joined = block('3', 0, 10, { PLATNOSTOD: '2025-03-10' })
  // The joined block comes first without any crop, as the registry may not have one yet, and then
  // twice with those of the row. The empty load must not clear what stands on the fields.
  for (const crops of [[], is, is]) await update([{ ...joined, crops }])
  const there = { land_area_id, archived: null }
  const grown = as(() => FieldCrops.find(there, { sort: { valid_from: 1 } }).fetch())
  expect(grown.map(({ crop_id, valid_to }) => crop_id + (valid_to ? ` –${dayOf(valid_to)}` : ''))).toEqual(expected)
})

const lastYear = ['2025-01-01', '2025-12-31'] as const
// A declared crop moves behind the farmer's own if that leaves it time: rape from 21 August 2025
// starts on 1 January 2026 after a crop of the whole year, wheat from 1 October starts on 11
// November after beet. A crop that belongs to the same year, or meets one without an end, isn't
// entered.
test.each<[string, own: readonly [string, string?], is: (typeof rape)[], expected: string[]]>([
  ['rape after a crop of last year', lastYear, [reaped, rape], ['96 2025-01-01', '260 2026-01-01']],
  [
    'wheat after beet until November',
    ['2025-04-01', '2025-11-10'],
    [declared('w', '105', '2025-10-01')],
    ['96 2025-04-01', '105 2025-11-11'],
  ],
  ['barley of the same year', lastYear, [declared('b', '96', '2025-03-15')], ['96 2025-01-01']],
  ['rape after a crop without an end', ['2025-01-01'], [rape], ['96 2025-01-01']],
  ['rape where he has entered that year', ['2026-01-01', '2026-12-31'], [rape], ['96 2026-01-01']],
])(
  'a crop that the farmer has entered leaves room for what is declared: %s',
  async (what, [from, to], is, expected) => {
    const { as, update } = await farm(`${what.replace(/\W/g, '')}@farma.cz`)
    await update([block('1', 0, 6)])
    as(() => {
      const { _id: land_area_id } = Fields.findOne(ownedWhere())!
      const times = { valid_from: startOfDay(from), ...(to && { valid_to: endOfDay(to) }) }
      FieldCrops.insert({ land_area_id, crop_id: '96', crop_name: 'Ječmen', ...times })
    })
    // Gives the open crops a last day, as the registry does after the harvest. The start that was
    // moved in the first loads must then stay moved, and no second record may appear.
    const harvested = is.map(crop => ({ ...crop, to: crop.to ?? endOfDay('2026-07-31') }))
    for (const crops of [is, is, harvested, harvested]) {
      await update([{ ...block('1', 0, 6), crops }])
      const grown = as(() => FieldCrops.find(ownedWhere({ archived: null }), { sort: { valid_from: 1 } }).fetch())
      expect(grown.map(({ crop_id, valid_from }) => `${crop_id} ${dayOf(valid_from)}`)).toEqual(expected)
    }
  },
)

const [autumnRape, autumnBarley] = [declared('r', '260', '2026-08-25'), declared('b', '96', '2026-09-20')]
// The farmer has cut the field in two, so the registry still speaks of one block. A single crop
// can go on both halves, but of two crops nothing says which belongs where, and so none is
// entered. Expected are the crops of each half and the log entries that explain it.
test.each<[string, is: (typeof rape)[], own: string | undefined, expected: string[][], told: string[]]>([
  ['the one crop of its block', [autumnRape], undefined, [['260'], ['260']], ['crops']],
  ['what he has sown himself', [autumnRape], '97', [['97'], ['260']], ['cropHeldUp', 'crops']],
  ['none of two crops, and the log says so', [autumnRape, autumnBarley], undefined, [[], []], ['cropsOfParts']],
  ['what he has entered of two crops', [autumnRape, autumnBarley], '96', [['96'], []], ['cropsOfParts']],
])('a field that the farmer has divided himself has %s', async (what, is, own, expected, told) => {
  const { as, update } = await farm(`${what.replace(/\W/g, '')}.delil@farma.cz`)
  await update([block('1', 0, 6)])
  const { _id, polygon } = as(() => Fields.findOne(ownedWhere()))!
  const halves = [block('x', 0, 3), block('x', 300, 3)].map(
    ({ record }) => oturf.intersect(polygon, outlineIn(record))!.geometry,
  )
  const parts = await as(() => FieldsApi.createNewFieldsFromPolygons.call(_id, halves))
  // The farmer's own crop goes on the first half only, a few days before the declared ones and
  // without an end. The second half stays empty, to show that each half is treated by itself.
  const sown = { land_area_id: parts[0]!._id, crop_name: '...', valid_from: startOfDay('2026-08-20') }
  if (own) as(() => FieldCrops.insert({ ...sown, crop_id: own }))
  for (let again = 0; again < 2; again++) {
    await update([{ ...block('1', 0, 6), crops: is }])
    const grownOn = (land_area_id: string) => as(() => FieldCrops.find({ land_area_id }).map(({ crop_id }) => crop_id))
    expect(parts.map(part => grownOn(part._id))).toEqual(expected)
  }
  // The log is searched for keys that begin with log.crop, and the prefix is cut off below. As the
  // loads are repeated, a key may appear more than once, so only the different ones are compared.
  const lines = as(() => AppLogs.find(ownedWhere()).fetch()).flatMap(
    ({ message }) => message.match(/log\.crop\w*/g) ?? [],
  )
  expect([...new Set(lines.map(line => line.slice(4)))].sort()).toEqual(told)
})

// Barley without an end stands where the rape should begin on 21 August. The rape isn't entered,
// and the log says why; once the barley ends on 5 August, the next load enters it. The log keeps
// its older lines, so the second list contains the first.
test('the log names a declared crop that another one holds up, until that has ended', async () => {
  const { as, update } = await farm('drzi@farma.cz')
  await update([block('1', 0, 6)])
  const { _id: land_area_id } = as(() => Fields.findOne(ownedWhere())!)
  const barley = { land_area_id, crop_id: '96', crop_name: 'Ječmen', valid_from: startOfDay('2025-03-15') }
  const entered = as(() => FieldCrops.insert(barley))
  const told = async () => {
    await update([{ ...block('1', 0, 6), crops: [rape] }])
    const lines = as(() => AppLogs.find(ownedWhere()).fetch()).map(({ message }) => message)
    return lines.filter(line => line.includes('log.crop')).map(line => line.split('log.')[1])
  }
  expect(await told()).toEqual(['cropHeldUp'])
  as(() => FieldCrops.update(entered, { $set: { valid_to: endOfDay('2025-08-05') } }))
  expect(await told()).toEqual(['cropHeldUp', 'crops'])
})

test.each(['2025-06-15', '2025-10-01'])('parts of a block since %s have the next crop after one update', async day => {
  const { as, update } = await farm(`dily.${day}@farma.cz`)
  await update([{ ...block('1', 0, 6), crops: [openWheat] }])
  // Both parts have the same crops, the second with ids of its own, as the registry counts crops
  // for each block.
  const parts = (...crops: (typeof rape)[]) => [
    { ...block('1', 0, 4, { PLATNOSTOD: day }), crops },
    { ...block('1/2', 400, 2, { PLATNOSTOD: day }), crops: crops.map(crop => ({ ...crop, id: `${crop.id}/2` })) },
  ]
  await update(parts(openWheat))
  await update(parts(reaped, rape))
  const grownOn = (at: Date) =>
    as(() => Fields.find(currentLand(at)).fetch()).flatMap(({ _id }) =>
      as(() => FieldCrops.findByLandAreaIdWithGroups(_id, at, at).map(({ crop_id }) => crop_id)),
    )
  // In May 2025 there is one field with wheat. In September the parts from June carry rape
  // already, whereas with parts from October it is still the old field, whose wheat has ended and
  // which gets no rape. By May 2026 both parts have it in either case.
  expect(['2025-05-01', '2025-09-10', '2026-05-01'].map(each => grownOn(new Date(each)))).toEqual([
    ['105'],
    day < '2025-09-10' ? ['260', '260'] : [],
    ['260', '260'],
  ])
})

// The parts begin on 1 October 2025 with the open wheat. Then the registry says that it ended on
// 20 August, before they existed, so on them it is replaced by the rape, unless the farmer has set
// its last day himself.
test.each([
  ['that crop, as the farmer has put its last day right', { valid_to: endOfDay('2026-07-10') }, ['105', '105']],
  ['the next one', {}, ['260', '260']],
])('parts of a field whose crop is said to have ended before them have %s', async (what, own, ids) => {
  const { as, update } = await farm(`${what.replace(/\W/g, '')}.dily@farma.cz`)
  const parts = (...crops: (typeof rape)[]) => [
    { ...block('1', 0, 4, { PLATNOSTOD: '2025-10-01' }), crops },
    {
      ...block('1/2', 400, 2, { PLATNOSTOD: '2025-10-01' }),
      crops: crops.map(crop => ({ ...crop, id: `${crop.id}/2` })),
    },
  ]
  await update([{ ...block('1', 0, 6), crops: [openWheat] }])
  await update(parts(openWheat))
  // The query is fixed to the two parts that exist now, and is used both to change their crops and
  // to read them after each load.
  const there = as(() => ({ land_area_id: { $in: Fields.find(currentLand()).map(({ _id }) => _id) }, archived: null }))
  as(() => FieldCrops.update(there, { $set: own }, { multi: true }))
  for (let again = 0; again < 2; again++) {
    await update(parts(reaped, rape))
    expect(as(() => FieldCrops.find(there).map(({ crop_id }) => crop_id))).toEqual(ids)
  }
})

test('an update that is broken off while fields go on from others does the rest when it goes on', async () => {
  const { as, update, fields, grown } = await farm('preruseno@farma.cz')
  await update([block('1', 0, 6), block('2', 1000, 4)])
  sow(as, { 1: '105', 2: '260' }, 2025)
  const divided = [block('1', 0, 3, spring), block('1/2', 300, 3), block('2', 1000, 2, spring), block('2/2', 1200, 2)]
  let reached: NonNullable<Parameters<typeof updateLand>[3]>['reached']
  const after: string[][] = []
  // Repeats the update, each time letting it go one step further after reading the blocks, until a
  // run is no longer stopped. So it is broken off at one point after another and goes on each time
  // from what was saved.
  for (let allowed = 1, isBroken = true; isBroken; allowed++) {
    let taken = 0
    isBroken = false
    // Stops nothing before all blocks have been read. After that it lets `allowed` questions pass
    // and says yes to the next one; the assignment also tells the loop that this run was cut
    // short.
    const stopped = () => (isBroken = reached?.done === divided.length && taken++ === allowed)
    // The progress is copied, because the object handed over may go on changing while the update
    // runs. What a later run starts from must be the state at the moment it was reported.
    await update(divided, { reached, reach: now => void (reached = structuredClone(now)), stopped })
    after.push(fields())
  }
  // After the first break the land of field 1 has been passed on, while 2/2 still looks like a new
  // field of its own. In the end it is known as a piece of field 2 and carries its name and crop.
  expect([after[0], after.at(-1)]).toEqual([
    ['1 3', '1 1/2 3', '2 2', '2/2 2'],
    ['1 3', '1 1/2 3', '2 2', '2 2/2 2'],
  ])
  expect(await grown(2025)).toEqual([6, 4])
})

// Block 3 takes over all of block 2 and also the metres 400 to 600 of block 1. Field 2 moves onto
// it with its 2 ha, and the other half of the block goes on from field 1.
test('land that a block gives to one with another field is not left to nobody', async () => {
  const { update, fields } = await farm('posun@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 2)])
  const moved = [block('1', 0, 4), block('3', 400, 4)]
  for (let again = 0; again < 2; again++) {
    expect(await update(moved)).toEqual({ blocks: 0, hectares: 0, missing: 0 })
    expect(fields()).toEqual(['1 4', '1 3 2', '2 2'])
  }
})

test('two updates at once bring the land once', async () => {
  const { update, fields } = await farm('naraz@farma.cz')
  const land = [block('1', 0, 6), block('2', 600, 4)]
  // Both runs start before either has written a field. Had they worked side by side without
  // waiting for each other, each would have found the blocks without fields and made its own.
  await Promise.all([update(land), update(land)])
  expect(fields()).toEqual(['1 6', '2 4'])
})

test('a field that was drawn by hand gets no twin but its block, and a strip along the border is no field', async () => {
  const { as, update, fields } = await farm('kresleni@farma.cz')
  const polygon = outlineIn(block('1', 0, 6).record)!
  as(() => Fields.insert({ name: 'Kreslené', size: 6, polygon, valid_from: new Date('2024-01-01') }))
  // Block 1 is shifted by 10 m against the drawing, and block 2 overlaps it by as much. Such
  // strips must give neither new fields nor a changed outline; the drawn field just learns that it
  // is on block 91.
  await update([block('1', 10, 6), block('2', 590, 4)])
  expect(fields()).toEqual(['2 4', 'Kreslené 6'])
  const drawn = as(() => Fields.findOne(ownedWhere({ name: 'Kreslené' })))!
  expect([drawn.land_area?.IDDPB, drawn.polygon]).toEqual(['91', polygon])
})

test('a field from a file that names its block gets no twin, and learns what the register says of the block', async () => {
  const { as, write, fields } = await farm('soubor@farma.cz')
  const given = block('1', 0, 6, { KULTURA: 'R' })
  const { IDDPB, ZKOD, CTVEREC } = given.record
  const polygon = soundOutline(outlineIn(given.record)!)
  const file = { name: 'Ze souboru', polygon, size: 5.8, valid_from: new Date('2026-01-01') }
  // The file knows just the three keys that name a block. Its size of 5.8 ha differs from the 6 of
  // the registry and stays, while the missing details of the block are filled in.
  as(() => Fields.insert({ ...file, land_area: { IDDPB: IDDPB!, ZKOD: ZKOD!, CTVEREC: CTVEREC! } }))
  write(given)
  expect(fields()).toEqual(['Ze souboru 5.8'])
  expect(as(() => Fields.findOne(ownedWhere({ name: 'Ze souboru' }))?.land_area)).toMatchObject({ KULTURA: 'R' })
})

const meadowBefore = block('1', 0, 6, { KULTURA: 'T' })
/**
 * The same block with another use since the beginning of 2026. The former use must be kept,
 * whether it is known from an earlier load or only from the versions that come along with the
 * block.
 */
const ploughed = block('1', 0, 6, { KULTURA: 'R', KULTURAOD: '2026-01-01' })
test.each([
  ['from the block as it was', [meadowBefore], ploughed],
  ['by its versions', [], { ...ploughed, versions: [meadowBefore.record, ploughed.record] }],
])('what land was used for before a change stays known, whoever tells of it again: %s', async (how, before, now) => {
  const { as, write } = await farm(`${how.length}.rozorane@farma.cz`)
  for (const each of before) write(each)
  // Twice as a plain load and once as one that was asked for. On repeating, the stored use is
  // already R, and comparing with that alone would lose the T or replace it.
  for (const asked of [false, false, true]) {
    write(now, { asked })
    const field = as(() => Fields.findOne(ownedWhere()))
    expect(field?.land_area).toMatchObject({ KULTURA: 'R', former_use: 'T' })
  }
})

// Field 1 has been replaced by another field on the same land before it was archived, and field 2
// has not. When both blocks are asked for again, only field 2 may come back, or the first hectare
// would be in two fields.
test('land that is taken once more brings back what nothing else has replaced', async () => {
  const { as, write, fields, change } = await farm('znovu@farma.cz')
  const [one, other] = [block('1', 0, 1), block('2', 1000, 1)]
  for (const each of [one, other]) write(each, { asked: true })
  const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  as(() => Fields.insert({ ...whole, name: 'Nové' }))
  for (const name of ['1', '2']) change(name, { archived: new Date() })
  expect(fields()).toEqual(['Nové 1'])
  for (const each of [one, other]) write(each, { asked: true })
  expect(fields()).toEqual(['2 1', 'Nové 1'])
})

test('a block under more land than can be compared while others wait is named, and left out', async () => {
  const { as, update, fields } = await farm('navrstvene@farma.cz')
  const crowded = block('1', 0, 6)
  const { coordinates } = soundOutline(outlineIn(crowded.record)!)
  const [[first = [], ...others] = []] = coordinates as number[][][]
  const [[x = 0, y = 0], [nextX = 0, nextY = 0]] = [first, others[0]!]
  // Puts 9000 points along the first side of the outline, beginning with its first corner; the
  // second corner follows from the others. The shape stays the same, but thirty such fields on one
  // block make comparing them very expensive.
  const side = Array.from({ length: 9000 }, (_, i) => [x + ((nextX - x) * i) / 9000, y + ((nextY - y) * i) / 9000])
  const polygon = { type: 'Polygon' as const, coordinates: [[...side, ...others]] }
  as(() => {
    for (let i = 0; i < 30; i++)
      Fields.insert({ name: 'Vrstva', size: 0.01, polygon, valid_from: new Date(2020, 0, 1) })
  })
  // The crowded block is listed first. It must be named and skipped, so that the one behind it
  // still gets its field.
  expect(await update([crowded, block('2', 1000, 4)])).toMatchObject({ unbounded: [{ name: '1, 1 660-1120' }] })
  expect(fields()).toContain('2 4')
})

test('a block that came from a file first has its field since when the registry says', async () => {
  const { as, write } = await farm('nejdriv@farma.cz')
  const { record } = block('1', 0, 6)
  // What came with the file has a later first day and slightly other hectares than the registry.
  // The field must begin with the registry's day in 2020, not with the one in 2025 that happens to
  // be stored already.
  const land_area = { ...record, VYMERA: '6.01', PLATNOSTOD: '2025-06-01' }
  as(() => EagriLandAreas.insert({ land_area, size: 6.01, polygon: soundOutline(outlineIn(record)!) }))
  write(block('1', 0, 6))
  expect(as(() => Fields.findOne(ownedWhere()))?.valid_from).toEqual(startOfDay('2020-01-01'))
})

test("what the public register doesn't know of a block stays as the farm's own account has told it", async () => {
  const { as, write } = await farm('verejny@farma.cz')
  const own = block('1', 0, 2, { KULTURA: 'R', KULTURANAZEV: 'standardní orná půda', district: { KUNAZEV: 'Jáma' } })
  const versions = [
    { ...own.record, VYMERA: '1.50', PLATNOSTDO: '2022-12-31' },
    { ...own.record, PLATNOSTOD: '2023-01-01' },
  ]
  write({ ...own, versions })
  const field = () => as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const before = field()
  // Takes the first day, the district and the use from the record, and below also the number and
  // shortens a name. This imitates a source that knows less, and nothing that it leaves out may be
  // lost from the field.
  const { PLATNOSTOD: _, district: _d, KULTURA: _k, ...less } = own.record
  const told = { ...less, KULTURANAZEV: 'orná půda', UZIVATEL: { IDUZIVATELE: '55' } }
  write({ record: told }, { asked: true })
  expect(field()).toEqual(before)

  write({ record: { ...told, VYMERA: '2.10' } }, { asked: true })
  const on = (day: string) => hectaresOn(field(), new Date(day))
  // A real change of the hectares counts from now on. Before that, 1.5 ha hold until the end of
  // 2022 and 2 ha after it, so the poorer record may not wipe out the two versions told earlier.
  expect([on('2021-06-01'), on('2024-06-01'), hectaresOn(field(), new Date())]).toEqual([1.5, 2, 2.1])
})

const renumbered = block('1', 0, 6, { IDDPB: '93', PLATNOSTOD: '2025-03-10' })
const measured = block('1', 0, 4, { IDDPB: '92', PLATNOSTOD: '2025-12-20' })
// The middle column holds blocks that were loaded in between. In the other rows the registry
// brings its history along under the newest id, or begins it only with the new number, and the
// years before that must come from what was stored first.
test.each([
  ['measured anew', [], measured],
  ['numbered anew, and measured anew later', [renumbered], measured],
  [
    'told since its new number alone',
    [],
    { ...measured, versions: [renumbered, measured].map(({ record }) => ({ ...record, IDDPB: '92' })) },
  ],
  [
    'called and measured otherwise at once',
    [],
    {
      record: { ...measured.record, ZKOD: '1/9' },
      versions: [block('1', 0, 6), measured].map(({ record }) => ({ ...record, IDDPB: '92', ZKOD: '1/9' })),
    },
  ],
])('past seasons keep the hectares of their time when a block is %s', async (how, meanwhile, now) => {
  const { as, write } = await farm(`${how.length}.historie@farma.cz`)
  for (const known of [block('1', 0, 6), ...meanwhile, now, now]) write(known)
  const field = as(() => Fields.findOne(ownedWhere()))!
  // The last two days lie on either side of the new measurement of 20 December 2025, so the change
  // from 6 to 4 ha has to fall exactly between them.
  const on = ['2024-06-01', '2025-06-01', '2025-12-19', '2025-12-20'].map(day => hectaresOn(field, new Date(day)))
  expect([...on, field.size]).toEqual([6, 6, 6, 4, 4])
  const versions = as(() => EagriLandAreas.findOne(ownedWhere()))!.land_area_hist!
  // The whole history is kept under the id that is valid now. A version that still had an older
  // one would look like another block.
  expect(new Set(versions.map(({ IDDPB }) => IDDPB))).toEqual(new Set(['92']))
})

// The customer's land is in two fields of 1 ha when the same block arrives as the farm's own. Both
// must change hands, not only the first that is found, and the customer's copy of the block must
// be gone.
test("a customer's block that becomes the farm's own takes its divided fields along", async () => {
  const { as, write } = await farm('zakaznik@farma.cz')
  const theirs = block('1', 0, 2, { customer: 1, UZIVATEL: { IDUZIVATELE: '77' } })
  write(theirs, { asked: true })
  const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  as(() => Fields.update(_id, { $set: { size: 1 } }))
  as(() => Fields.insert({ ...whole, name: 'Půlka', size: 1 }))
  write(block('1', 0, 2))
  const whose = as(() => Fields.find(ownedWhere()).map(({ land_area }) => [land_area?.customer, land_area?.UZIVATEL]))
  expect(whose).toEqual(Array(2).fill([undefined, { IDUZIVATELE: '55', IC: '12345679' }]))
  expect(as(() => EagriLandAreas.find(ownedWhere({ 'land_area.customer': 1 })).count())).toBe(0)
})

test("a customer's field is the farm's own, and goes on beside the others, when its land has joined a block of the farm", async () => {
  const { as, update, write, fields, grown } = await farm('odzakaznika@farma.cz')
  await update([block('1', 0, 6)])
  write(block('2', 600, 4, { customer: 1, UZIVATEL: { IDUZIVATELE: '77' } }), { asked: true })
  sow(as, { 1: '105', 2: '260' }, 2025)
  for (let again = 0; again < 2; again++) {
    await update([block('1', 0, 10, spring)])
    expect([fields(), await grown(2025)]).toEqual([
      ['1 6', '2 4'],
      [6, 4],
    ])
    // Both fields are on block 91 now and have no customer, although one of them began as a
    // customer's. The second round shows that it isn't made into one again.
    const land = as(() => Fields.find(ownedWhere()).map(({ land_area }) => [land_area?.IDDPB, land_area?.customer]))
    expect(land).toEqual(Array(2).fill(['91', undefined]))
  }
})

/** Hectares of the farm's own, and of customers, that there are on a day, and those of them that were worked on it. */
function landOn(as: Awaited<ReturnType<typeof farm>>['as'], day: string) {
  // The same time of day that work() gives its activities, since the query further down compares
  // from_date exactly. Noon also stays clear of the first and last moments of fields that begin or
  // end on that day.
  const at = new Date(`${day}T12:00`)
  const hectares = (found: readonly { size?: number | undefined }[]) =>
    round(
      found.reduce((sum, { size = 0 }) => sum + size, 0),
      1,
    )
  return as(() =>
    [{ $ne: 1 }, 1].map(customer => {
      const fields = Fields.find({ $and: [currentLand(at), { 'land_area.customer': customer }] }).fetch()
      const ids = fields.map(({ _id }) => _id)
      const works = Activities.find(ownedWhere({ from_date: at, 'land_areas.land_area_id': { $in: ids } })).fetch()
      // One activity may cover land of both sides, so just the areas on the fields of this side
      // are added up.
      const worked = works.flatMap(({ land_areas = [] }) => land_areas.filter(area => ids.includes(area.land_area_id)))
      return [hectares(fields), hectares(worked.map(({ covered_area }) => ({ size: covered_area })))]
    }),
  )
}
/**
 * Enters one activity over all land of that day with its full size. `more` is spread last and can
 * add fuel or a machine, or replace the list of land.
 */
const work = (as: Awaited<ReturnType<typeof farm>>['as'], day: string, more: object = {}) =>
  as(() => {
    const there = Fields.find(currentLand(new Date(day))).fetch()
    const land_areas = there.map(({ _id, size = 0 }) => ({ land_area_id: _id, covered_area: size }))
    Activities.insert({ activity_type: 'tilling', from_date: new Date(`${day}T12:00`), land_areas, ...more })
  })

/**
 * Gives a field a creation day long before the days that are asked for, as if it had not been
 * entered only during the test.
 */
const longAgo = { created: new Date('2024-01-01') }
const asCustomers = { customer: 1, UZIVATEL: { IDUZIVATELE: '77' } } as const
test.each<[string, after: PortalBlock[], own: number, customers: number, fields: string[]]>([
  ['with its block', [block('1', 0, 6), block('2', 600, 4, spring)], 10, 0, ['1 6', '2 4']],
  ['in a new block', [block('1', 0, 6), block('9', 600, 4, spring)], 10, 0, ['1 6', '2 4']],
  ['in a block that the farm has', [block('1', 0, 10, spring)], 10, 0, ['1 6', '2 4']],
  ['by half, in a block that the farm has', [block('1', 0, 8, spring)], 8, 2, ['1 6', '2 2', '2 1 2']],
  ['by half, in a new block', [block('1', 0, 6), block('9', 600, 2, spring)], 8, 2, ['1 6', '2 2', '2 9 2']],
  ['by half, with its code', [block('1', 0, 6), block('2', 600, 2, spring)], 8, 2, ['1 6', '2 2', '2 2']],
])(
  "a customer's land that becomes the farm's own %s was his until then",
  async (how, after, own, customers, expected) => {
    const { as, update, write, fields, change } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
    await update([block('1', 0, 6)])
    write(block('2', 600, 4, asCustomers), { asked: true })
    change('2', longAgo)
    // One work on the last day on which the land was the customer's and one on the first day on
    // which it is the farm's. Both were entered on the customer's field, so the second has to move
    // along with the land.
    for (const day of ['2025-03-09', '2025-03-10']) work(as, day)
    for (let again = 0; again < 2; again++) {
      // The gain is what the farm has beyond its first 6 ha, so 4 or 2. It is told by the first
      // load and not by the second, although the blocks are the same.
      const told = again ? {} : { more: [{ name: '2', hectares: expect.closeTo(own - 6, 2) }] }
      expect(await update(after)).toEqual({ blocks: 0, hectares: 0, missing: 0, ...told })
      const land = ['2025-03-09', '2025-03-10'].map(day => landOn(as, day))
      const since = [own, customers].map(hectares => [hectares, hectares])
      // On 9 March there are 6 ha of the farm and 4 of the customer, worked as such. From 10 March
      // on `own` and `customers` apply: if he keeps half, it is 8 and 2, and the work of that day
      // is shared out in the same way.
      expect(land).toEqual([
        [
          [6, 6],
          [4, 4],
        ],
        since,
      ])
      expect(fields().map(field => field.replace(/[\d.]+$/, size => String(round(Number(size), 2))))).toEqual(expected)
    }
  },
)

test("what stood on a customer's land has its hectares when that is the farm's own together with leased land", async () => {
  const { as, update, write, fields, change, grown } = await farm('snajmem@farma.cz')
  write(block('2', 600, 4, asCustomers), { asked: true })
  change('2', longAgo)
  sow(as, { 2: '260' }, 2025)
  // The new block runs from 600 to 1400 m, the customer's land only to 1000 m. His 4 ha keep their
  // field and crop, and the leased 4 ha become a field without one, so the rape must not grow to
  // 8.
  await update([block('9', 600, 8, spring)])
  expect([fields(), await grown(2025)]).toEqual([['2 4', expect.stringMatching(/^9 4/)], [4]])
})

test("what is left of a customer's land is on its own block once that is loaded again", async () => {
  const { as, update, write } = await farm('zbylapulka@farma.cz')
  write(block('2', 600, 4, asCustomers), { asked: true })
  await update([block('2', 600, 2, spring)])
  // The rest of the customer's land, from 800 to 1000 m, has been without a valid block since the
  // farm took the other half. Now its new block is loaded, and the field that is there must move
  // onto it instead of getting a twin.
  write(block('2/2', 800, 2, { ...spring, ...asCustomers }), { asked: true })
  const land = as(() => Fields.find(currentLand()).map(({ land_area }) => [land_area?.ZKOD, land_area?.customer]))
  expect(land).toEqual(
    expect.arrayContaining([
      ['2', undefined],
      ['2/2', 1],
    ]),
  )
  expect(land).toHaveLength(2)
})

// The opposite direction: own land goes to a customer. If the field is still open, his time begins
// with the block on 10 March. If the farmer had it until 2 April, he keeps it until then, although
// the block is older than that.
test.each<[string, end: string | undefined, theirs: PortalBlock, until: string]>([
  ['is still there', undefined, block('2', 600, 4, { ...spring, ...asCustomers }), '2025-03-09'],
  ['has ended', '2025-04-02', block('2', 600, 4, { ...spring, ...asCustomers }), '2025-04-02'],
])(
  "the farm's own land that a customer has since was its own until then, if its field %s",
  async (how, end, theirs, until) => {
    const { as, update, write, change } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4)])
    await update([block('1', 0, 6)])
    work(as, until)
    change('2', { ...longAgo, ...(end && { valid_to: endOfDay(end) }) })
    for (let again = 0; again < 2; again++) {
      // The customer's block is loaded first and the farm's own update after it, twice. Neither
      // may take back what the other has settled.
      write(theirs, { asked: true, registered: new Set([theirs.record.IDDPB!]) })
      await update([block('1', 0, 6)])
      const after = dayOf(addDays(startOfDay(until), 1))
      expect([landOn(as, until), landOn(as, after)]).toEqual([
        [
          [10, 10],
          [0, 0],
        ],
        [
          [6, 0],
          [4, 0],
        ],
      ])
    }
  },
)

test('land that was given up years before a customer has it was nobody’s until then', async () => {
  const { as, update, write, change } = await farm('davno@farma.cz')
  await update([block('1', 0, 6)])
  change('1', longAgo)
  await update([block('1', 0, 3, spring)])
  write(block('9', 300, 3, { ...next, ...asCustomers }), { asked: true })
  const hectares = ['2025-06-01', '2026-03-10'].map(day => landOn(as, day).map(([there]) => there))
  // The farm gave the half up in March 2025 and the customer has it since March 2026. In between
  // it is in neither column, so his field may not be stretched back to the end of the farm's.
  expect(hectares).toEqual([
    [3, 0],
    [3, 3],
  ])
})

test.each<[string, was: object, is: object, isFirst: boolean]>([
  ["a customer's that is the farm's own since, and is loaded first", asCustomers, {}, true],
  ["a customer's that is the farm's own since, and is loaded last", asCustomers, {}, false],
  ["the farm's own that is a customer's since, and is loaded first", {}, asCustomers, true],
  ["the farm's own that is a customer's since, and is loaded last", {}, asCustomers, false],
])('half of a field keeps its crop, and the work since then: %s', async (how, was, is, isFirst) => {
  const { as, update, write, change, grown } = await farm(`${how.replace(/\W/g, '')}@farma.cz`)
  // Customers' blocks are written one by one, while own blocks go through an update that must name
  // block 1 too, or that would count as lost.
  const load = async (given: PortalBlock) => {
    if (given.record.customer) write(given, { asked: true })
    else await update([block('1', 0, 6), given])
  }
  await update([block('1', 0, 6)])
  await load(block('2', 600, 4, was))
  change('2', longAgo)
  sow(as, { 2: '105' }, 2025)
  work(as, '2025-03-10')
  const halves = [block('9', 800, 2, { ...spring, ...is }), block('2', 600, 2, { ...spring, ...was })]
  // Either half may arrive first. The one that is read first can't yet know who gets the rest, and
  // still 4 ha of crop and the whole work have to come out.
  for (const half of isFirst ? halves : halves.toReversed()) await load(half)
  expect(await grown(2025)).toEqual([4])
  // The farm has its 6 ha and one half of the field, the customer the other. The work was entered
  // over the undivided field and must be complete on both sides, whoever had the land before.
  expect(landOn(as, '2025-03-10')).toEqual([
    [8, 8],
    [2, 2],
  ])
})

test("a border that creeps over a customer's land each spring leaves none of it in two fields", async () => {
  const { update, write, fields } = await farm('plizi@farma.cz')
  await update([block('1', 0, 6)])
  write(block('2', 600, 4, asCustomers), { asked: true })
  for (const [i, hectares] of [6.15, 6.3, 6.45, 6.6].entries())
    await update([block('1', 0, hectares, since(`202${i + 3}-03-10`))])
  expect(fields()).toEqual(['1 6.6', expect.stringMatching(/^2 3\.4/)])
})

test.each([
  ['some', 7, ['1 7', expect.stringMatching(/^2 3(\.00\d*)?$/)]],
  ['all', 10, ['1 10', '2 4']],
])(
  'land of a customer of which a field has got %s before does not count twice for the farm',
  async (much, has, expected) => {
    const { as, update, write, fields, change } = await farm(`${much}.podil@farma.cz`)
    await update([block('1', 0, 6)])
    write(block('2', 600, 4, { customer: 1, UZIVATEL: { IDUZIVATELE: '77' } }), { asked: true })
    // The field already reaches over the customer's land before the registry says so. When the
    // block then has 10 ha, only what the field doesn't cover yet may come over from the customer,
    // so 3 ha in the first row and none in the second.
    change('1', { size: has, polygon: soundOutline(outlineIn(block('1', 0, has).record)!) })
    for (let again = 0; again < 2; again++) {
      await update([block('1', 0, 10, next)])
      expect(fields()).toEqual(expected)
      // Sums up only land without a customer. In the second row field 2 still exists with 4 ha but
      // stays the customer's, and the farm has its 10 ha from field 1 alone.
      const own = as(() => Fields.find(ownedWhere({ 'land_area.customer': null })).map(({ size = 0 }) => size))
      expect(own.reduce((sum, size) => sum + size, 0)).toBeCloseTo(10, 2)
    }
  },
)

/**
 * Three ways in which an update leaves the fields unfinished: one block can't be read, the portal
 * refuses as a whole, or the farmer wants no changes to fields. The undefined error stands for the
 * last one and is tested for below.
 */
const amid = {
  'one block fails': new Error('socket hang up'),
  'the portal refuses': portalFailure('general'),
  'fields are left as they are': undefined,
}
test.each(
  Object.entries(amid).flatMap(([how, fails]) =>
    [
      {
        what: 'the new half of a divided block',
        after: [block('1', 0, 3, spring), block('1/2', 300, 3, spring), block('2', 600, 4)],
        expected: ['1 3', '1 1/2 3', '2 4'],
      },
      {
        what: 'land that has come over a border',
        after: [block('2', 800, 2, spring), block('1', 0, 8, spring)],
        expected: ['1 6', '2 2', '2 1 2'],
      },
      {
        what: 'land leased beside a field drawn by hand',
        after: [block('2', 600, 9, spring), block('1', 0, 6)],
        expected: ['1 6', '2 4', '2 (2) 5'],
      },
      {
        what: 'land of a field that ends today, some of which its neighbour gets,',
        after: [block('2', 400, 6, spring), block('1', 0, 4, spring)],
        expected: ['1 6', '2 4'],
      },
    ].map(each => ({ ...each, how, fails })),
  ),
)('$what has its field and crop with the next update when $how', async ({ what, how, fails, after, expected }) => {
  const { update, as, fields, change, grown } = await farm(`${what.length}.${how.length}.znovu@farma.cz`)
  await update([block('1', 0, 6), block('2', 600, 4)])
  sow(as, { 1: '105', 2: '260' }, 2025)
  // The titles steer the test: "drawn" keeps field 2 from following its block, and "ends" lets
  // field 1 end today. Rewording a row can therefore change what it checks.
  if (what.includes('drawn')) change('2', { can_update: false })
  if (what.includes('ends')) change('1', { valid_to: endOfDay(new Date()) })
  const [first, second, ...others] = after
  // The second block fails, so the first has already been read by then. The update may reject in
  // this case, which is swallowed because only the next updates matter here.
  if (fails) await update([first!, { ...second!, fails }, ...others]).catch(() => {})
  else await update(after, undefined, { avoidSyncFields: true })
  for (let again = 0; again < 2; again++) {
    await update(after)
    expect(fields()).toEqual(expected)
    expect(await grown(2025)).toEqual([expect.closeTo(6, 1), expect.closeTo(4, 1)])
  }
})

test('what a field with a part of its block gives away waits for the other block, however often its own is read', async () => {
  const { as, update, fields, grown } = await farm('ceka@farma.cz')
  await update([block('1', 0, 5), block('2', 500, 5)])
  sow(as, { 1: '105', 2: '260' }, 2025)
  await update([block('3', 0, 10, spring)])
  await update([block('4', 0, 6, spring), block('5', 600, 4, spring)])
  const [less, more] = [block('4', 0, 2, next), block('5', 200, 8, next)]
  // Block 4 shrinks from 600 to 200 m, and the block that takes the land can't be read the first
  // time. Field 1 must remember that its 3 ha between 200 and 500 m are still to be passed on,
  // though its own block brings nothing new in the second load.
  for (const fails of [{ fails: new Error('socket hang up') }, {}]) await update([less, { ...more, ...fails }])
  expect([fields(), await grown(2025)]).toEqual([
    ['1 2', '1 5 3', '2 5'],
    [expect.closeTo(5, 1), expect.closeTo(5, 1)],
  ])
})

// The block has halved in spring 2025, and afterwards the farmer draws the field with 3 or with 2
// ha. When the other half returns in 2026, it may look like a return to the 6 ha of before, but
// the sizes of June 2024 and June 2025 must stay.
test.each([
  ['draws anew', 3, [6, 3]],
  ['has drawn smaller', 2, [6, 2]],
])('land that comes back changes no past season of a field that the farmer %s', async (_, hectares, had) => {
  const { as, update, fields } = await farm(`${hectares}.kreslil@farma.cz`)
  await update([block('1', 0, 6)])
  await update([block('1', 0, 3, spring)])
  const then = () =>
    as(() => {
      // Drawing may leave more than one field with this name, so the one that already existed in
      // June 2024 is asked for. Its hectares of both days come from its history.
      const past = { valid_from: { $lte: new Date('2024-06-01') } }
      const field = Fields.findOne(ownedWhere({ name: '1', ...past }))!
      return ['2024-06-01', '2025-06-01'].map(day => round(hectaresOn(field, new Date(day))!, 1))
    })
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const polygon = soundOutline(outlineIn(block('x', 0, hectares).record)!)
  await as(() => FieldsApi.updateFieldGeometryPath.call({ _id, polygon }))
  expect(then()).toEqual(had)
  await update([block('1', 0, 3, spring), block('1/2', 300, 3, next)])
  expect([then(), fields()]).toEqual([had, [expect.stringMatching(`^1 ${hectares}`), expect.stringMatching(/^1\/2 3/)]])
})

test('a field that follows its block again after the farmer has drawn it smaller has all of that', async () => {
  const { as, update, fields } = await farm('zase@farma.cz')
  await update([block('1', 0, 6)])
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const polygon = soundOutline(outlineIn(block('x', 0, 4).record)!)
  await as(() => FieldsApi.updateFieldGeometryPath.call({ _id, polygon }))
  await update([block('1', 0, 6)])
  expect(fields()).toEqual([expect.stringMatching(/^1 4/)])
  // As long as the field is the farmer's own drawing, an update leaves it at 4 ha. Once it is set
  // to follow its block again, the next load has to give it the full 6, although the block itself
  // hasn't changed.
  await as(() => FieldsApi.changeCanUpdate.call({ _id, can_update: true }))
  await update([block('1', 0, 6)])
  expect(fields()).toEqual(['1 6'])
})

test.each([
  ['closer to the brook', 5.9],
  ['without some of it', 5],
])(
  'a part of a divided field that follows its block has had its hectares when that is measured %s',
  async (_, less) => {
    const { as, update } = await farm(`${less}.nasleduje@farma.cz`)
    await update([block('1', 0, 6)])
    const { _id, polygon } = as(() => Fields.findOne(ownedWhere()))!
    const halves = [block('x', 0, 3), block('x', 300, 3)].map(
      ({ record }) => oturf.intersect(polygon, outlineIn(record))!.geometry,
    )
    const parts = await as(() => FieldsApi.createNewFieldsFromPolygons.call(_id, halves))
    const worked = startOfDay('2026-06-01')
    // The parts are made to begin in February and to follow their block again, as if the farmer
    // had undone his wish to keep them as drawn.
    for (const part of parts)
      as(() => Fields.update(part._id, { $set: { valid_from: startOfDay('2026-02-01'), can_update: true } }))
    const had = () => as(() => parts.map(part => round(hectaresOn(Fields.findOne(part._id)!, worked)!, 2)))
    // The block is measured three times, in July, August and September 2026, and is 0.1 ha smaller
    // each time. On 1 June, before the first of these, both parts had 3 ha, and repeated changes
    // must not wear that down.
    for (const [i, hectares] of [less, less - 0.1, less - 0.2].entries())
      await update([block('1', 0, hectares, { PLATNOSTOD: `2026-0${i + 7}-10` })])
    expect(had()).toEqual([3, 3])
  },
)

test('a block that comes back while fields are left as they are is a field again with the next update', async () => {
  const { update, fields, change } = await farm('zpet@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  await update([block('1', 0, 6)])
  change('2', byNow)
  const back = [block('1', 0, 6), block('2', 600, 4, next)]
  // The farmer is told of the 4 ha but gets no field yet. That message must not count as his
  // decision against the land, because the next ordinary load has to make the field.
  expect(await update(back, undefined, { avoidSyncFields: true })).toMatchObject({
    joined: [{ hectares: expect.closeTo(4, 1) }],
  })
  for (let again = 0; again < 2; again++) {
    await update(back)
    expect(fields()).toEqual(['1 6', '2 4'])
  }
})

test('land that joins a block under fields drawn before it was loaded is a field of its own', async () => {
  const { as, update, fields } = await farm('podkresbou@farma.cz')
  await update([block('2', 2000, 4)])
  // Two drawn fields side by side, from 0 to 300 and from 300 to 600 m, that name no block. They
  // fill block 1 as it first comes, so what reaches beyond them later, from 600 to 1000 m, is
  // plainly new.
  for (const [i, name] of ['Dolní', 'Horní'].entries()) {
    const polygon = soundOutline(outlineIn(block(name, i * 300, 3).record)!)
    as(() => Fields.insert({ name, size: 3, polygon, valid_from: new Date('2024-01-01') }))
  }
  await update([block('2', 2000, 4), block('1', 0, 6)])
  for (let again = 0; again < 2; again++) {
    await update([block('2', 2000, 4), block('1', 0, 10, spring)])
    expect(fields()).toEqual([expect.stringMatching(/^1 4/), '2 4', 'Dolní 3', 'Horní 3'])
  }
})

// The drawn field covers 0 to 500 m of a block of 600. When block 1/2 reaches to 800 m, only the 2
// ha beyond the old block are leased; the hectare between 500 and 600 m was left out on purpose
// and isn't added to them.
test.each<[string, after: PortalBlock[], fields: string[]]>([
  ['with leased land', [block('1/1', 0, 1, spring), block('1/2', 100, 7, spring)], ['1 5', '1/2 2']],
  [
    'with leased land, and keeps its number',
    [block('1', 0, 1, spring), block('1/2', 100, 7, spring)],
    ['1 5', '1/2 2'],
  ],
  ['and keeps its number', [block('1', 0, 1, spring), block('1/2', 100, 5, spring)], ['1 5']],
  ['and the rest keeps its number', [block('1', 100, 5, spring), block('1/2', 0, 1, spring)], ['1 5']],
])('only what is leased becomes a field when a block under a drawn one is divided %s', async (how, after, expected) => {
  const { as, update, fields, change } = await farm(`${how.length}.kresba@farma.cz`)
  await update([block('1', 0, 6)])
  // what he has left out stays so
  const polygon = as(() => soundOutline(outlineIn(block('1', 0, 5).record)!))
  change('1', { can_update: false, polygon, size: 5 })
  for (let again = 0; again < 2; again++) {
    expect(await update(after)).not.toHaveProperty('joined')
    expect(fields()).toEqual(expected)
  }
})

test('a strip that the farmer has drawn across a block stays in one field when that is divided', async () => {
  const { as, update, fields, change } = await farm('pruh@farma.cz')
  await update([block('1', 0, 6)])
  const drawn = (from: number, to: number) =>
    as(() => soundOutline(outlineIn({ GEOMETRIE: `POLYGON (${ring(0, from, 600, to - from)})` })!))
  change('1', { polygon: drawn(4, 100), size: 5.76 })
  const { land_area } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const strip = { name: 'Pruh', size: 0.24, polygon: drawn(0, 4), land_area, can_update: false }
  as(() => Fields.insert({ ...strip, valid_from: new Date('2024-01-01') }))
  for (let again = 0; again < 2; again++) {
    await update([block('1', 0, 3, spring), block('1/1', 300, 3, spring)])
    // The new border at 300 m cuts the large field into two halves of 300 by 96 m, so 2.88 ha
    // each. The narrow strip lies on both blocks as well but was drawn by the farmer and stays
    // whole.
    expect(fields()).toEqual(['1 2.88', '1 1/1 2.88', 'Pruh 0.24'])
  }
})

test('land that the farmer has left out is one new field, also while the block that has lost it can’t be loaded', async () => {
  const { as, update, fields } = await farm('vypadek@farma.cz')
  await update([block('1', 0, 4), block('2', 400, 6)])
  await update([block('3', 0, 10, spring)])
  await update([block('3/1', 0, 8, next), block('3/2', 800, 2, next)])
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
  const polygon = as(() => soundOutline(outlineIn(block('1', 0, 2.4).record)!))
  await as(() => FieldsApi.reshapeField.call({ _id, polygon, since: new Date() }))
  // Field 1 was cut back to 240 m, so the metres 240 to 400 are free, which is 1.6 ha. The
  // registry then moves the border of the blocks to 160 m, and for the first load only the block
  // that gains is readable.
  const [less, more] = [block('3/1', 0, 1.6, since('2026-04-10')), block('3/2', 160, 8.4, since('2026-04-10'))]
  await update([{ ...less, fails: new Error('socket hang up') }, more])
  await update([less, more])
  expect(fields()).toEqual(['1 2.4', '2 6', '3/1 1.6'])
})

const otherFirm = { ...spring, UZIVATEL: { IDUZIVATELE: '66', IC: '87654321' } }
// `left` is what the old firm keeps, `got` what the other one receives. The other firm always has
// block 3 from the start, so it is a known firm of the farm and not one that has just appeared.
test.each<[string, left: PortalBlock[], got: PortalBlock, ends: boolean, fields: string[]]>([
  ['All', [], block('1', 0, 6, otherFirm), false, ['1 6', '2 4', '3 4']],
  ['All, under a new number,', [], block('9', 0, 6, otherFirm), false, ['1 6', '2 4', '3 4']],
  ['All, whose field the farmer has ended,', [], block('1', 0, 6, otherFirm), true, ['1 6', '2 4', '3 4']],
  ['Half', [block('1', 0, 3, spring)], block('1/2', 300, 3, otherFirm), false, ['1 3', '1 1/2 3', '2 4', '3 4']],
])(
  '%s of a block that passes from one firm of the farm to the other stays the land that it was',
  async (much, left, got, ends, expected) => {
    const own = [block('2', 600, 4), ...left]
    const others = [block('3', 2000, 4, { ...otherFirm, PLATNOSTOD: '2020-01-01' })]
    // Each firm has its own list, and either may be loaded first. If it is the old one, its land
    // seems lost for a while; if it is the new one, the land seems to be there twice.
    for (const order of ['old', 'new']) {
      const { as, update, fields, change, grown } = await farm(`${much.length}.${order}.firmy@farma.cz`)
      await update([block('1', 0, 6), block('2', 600, 4)])
      await update(others)
      sow(as, { 1: '105' }, 2025)
      const loads = [own, [...others, got]]
      for (const blocks of order === 'old' ? loads : loads.toReversed()) {
        await update(blocks)
        // The farmer can only react to a loss that he has been told of, so he ends the field just
        // after the old firm's load, and only when that comes first.
        if (ends && blocks === own && order === 'old') change('1', { valid_to: endOfDay(new Date()) })
      }
      for (let again = 0; again < 2; again++) {
        expect(fields()).toEqual(expected)
        expect(await grown(2025)).toEqual([expect.closeTo(6, 1)])
        // Loading one firm never names the blocks of the other, yet nothing may be reported as
        // lost for that reason.
        for (const blocks of loads) expect(await update(blocks)).not.toHaveProperty('lost')
      }
    }
  },
)

// The last column is the last day of the former firm. Normally it is the day before the new record
// begins. If that claims to be as old as the farm's own, from 2020, it can't be believed, and the
// change is set to today, so yesterday was the last day.
test.each<[what: string, drawn: Record<string, unknown>, got: PortalBlock, until: string]>([
  ['that follows its block', {}, block('1', 0, 6, otherFirm), '2025-03-09'],
  ['that the farmer has drawn', { can_update: false, size: 5.5 }, block('1', 0, 6, otherFirm), '2025-03-09'],
  ['whose block has another number since', {}, block('9', 0, 6, otherFirm), '2025-03-09'],
  [
    'whose block is said to be as old as before',
    { can_update: false },
    block('1', 0, 6, { ...otherFirm, PLATNOSTOD: '2020-01-01' }),
    dayOf(addDays(new Date(), -1)),
  ],
])('a field %s was the former firm’s until its land passed to the other one', async (what, drawn, got, until) => {
  for (const order of ['old', 'new']) {
    const { as, update, change } = await farm(`${what.length}.${order}.firma@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4)])
    change('1', drawn)
    const loads = [[block('2', 600, 4)], [got]]
    for (const blocks of order === 'old' ? loads : loads.toReversed()) await update(blocks)
    await update([got])
    const field = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
    const next = dayOf(addDays(startOfDay(until), 1))
    // Well before, the last day, the day after it and the far future. The two in the middle fix
    // the change to a single day.
    const firms = ['2021-05-01', until, next, '2999-01-01'].map(day => blockOn(field, day)?.UZIVATEL?.IDUZIVATELE)
    expect(firms).toEqual(['55', '55', '66', '66'])
  }
})

test('land that one of three firms has lost is told at once, and that another one may have it', async () => {
  const { update } = await farm('trifirmy@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  // Makes two more firms known to the farm, with a block of 4 ha each, far from the rest. Their
  // lists aren't loaded afterwards, so it can't be ruled out that one of them has block 1.
  for (const [i, IDUZIVATELE] of ['66', '77'].entries())
    await update([block(`3${i}`, 2000 + i * 1000, 4, { UZIVATEL: { IDUZIVATELE } })])
  expect(await update([block('2', 600, 4)])).toMatchObject({
    lost: [{ name: '1', until: dayOf(new Date()) }],
    hasOtherFirms: true,
  })
})

// The last day is reckoned from what the registry has told. A block that is simply gone counts
// until today; one that was divided, until the day before its parts. If a part is lost later, the
// farm had some of the land until then, and the later day counts.
test.each<[string, springs: PortalBlock[][], until: string]>([
  ['is lost', [[]], dayOf(new Date())],
  ['was divided', [[block('1/1', 0, 2, spring), block('1/2', 200, 4, spring)]], '2025-03-09'],
  [
    'was divided, and half of it is lost since',
    [[block('1/1', 0, 2, spring), block('1/2', 200, 4, spring)], [block('1/2', 200, 4, spring)]],
    dayOf(new Date()),
  ],
  [
    'was divided, and half of it has become smaller since',
    [
      [block('1/1', 0, 2, spring), block('1/2', 200, 4, spring)],
      [block('1/1', 0, 2, spring), block('1/2', 200, 2, next)],
    ],
    '2026-03-09',
  ],
])('a field whose block %s may end on the last day on which the farm had its land', async (what, springs, until) => {
  const { update } = await farm(`${what.length}.naposled@farma.cz`)
  await update([block('1', 0, 6), block('2', 2000, 4)])
  let lost: unknown
  // Each load replaces the result of the one before, so only the message after the last spring is
  // checked.
  for (const blocks of springs) ({ lost } = await update([...blocks, block('2', 2000, 4)]))
  expect(lost).toEqual([expect.objectContaining({ name: '1', until })])
})

/** Puts fields right as he is told who has them so many hundred metres from the west, and as many wide. */
async function follow(
  as: Awaited<ReturnType<typeof farm>>['as'],
  lost: readonly LostField[],
  blocks: readonly PortalBlock[],
  places: Record<string, [from: number, hectares: number]>,
) {
  // Places are given in hundreds of metres, so that with a block 100 m high the width is at once
  // the number of hectares.
  const outline = ({ record }: PortalBlock) => soundOutline(outlineIn(record)!)
  const choose = (_id: string, iddpb: string) =>
    FieldsApi.changeLandArea.call({ _id, land_area_id: EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)!._id })
  // a list is saved as a whole
  const lists = new Set<string>()
  // Carries out the advice in `mend` as a farmer would on the screen, one field after the other.
  // For "divide" the outline of the field itself is cut along the blocks, and otherwise the place
  // where he knows it to be.
  for (const { field: _id = '', mend, blocks: on = [], until } of lost)
    await as(async () => {
      const { name = '', polygon: land, valid_from } = Fields.findOne(_id)!
      const [from, hectares] = places[name]!
      const place = outline(block('x', from * 100, hectares))
      const parts = blocks.flatMap(block => {
        const polygon = oturf.intersect(mend === 'divide' ? land! : place, outline(block))?.geometry
        // Pieces of a tenth of a hectare or less are mere overlaps along a border and are dropped,
        // so that they don't count as a second block under the field.
        return polygon && storedHectares(polygon) > 0.1 ? [{ polygon, iddpb: block.record.IDDPB! }] : []
      })
      // "choose" takes the first block that is offered. "place" draws the field if it lies on
      // several blocks and otherwise picks the one it is on; if it is on none of them, the first
      // offered one has to do.
      if (mend === 'choose') await choose(_id, on[0]!.iddpb)
      else if (mend === 'place' && parts.length > 1)
        await FieldsApi.updateFieldGeometryPath.call({ _id, polygon: place })
      else if (mend === 'place') await choose(_id, (parts[0] ?? on[0]!).iddpb)
      else if (mend === 'divide')
        await FieldsApi.createNewFieldsFromPolygons.call(
          _id,
          parts.map(({ polygon }) => polygon),
        )
      else if (mend === 'redraw')
        await FieldsApi.reshapeField.call({ _id, polygon: parts[0]!.polygon, since: startOfDay(next.PLATNOSTOD) })
      else if (mend === 'resize' && !lists.has(on[0]!.iddpb)) {
        // Several fields on one block get the same advice, but the list of the block is saved with
        // all of its fields, so the second time there is nothing left to do.
        const { iddpb } = on[0]!
        lists.add(iddpb)
        const {
          ZKOD: code = '',
          CTVEREC: square = '',
          VYMERA,
        } = EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)!.land_area!
        const there = Fields.findFieldsByCodeSquare(code, square, new Date()).fetch()
        // All fields shrink by the same share so that they fill the block: for fields of 2 and 4
        // ha on a block that now has 3, the share is 0.5, and they become 1 and 2 ha.
        const share = Number(VYMERA) / there.reduce((sum, { size = 0 }) => sum + size, 0)
        const fields = there.map(({ size = 0, ...field }) => ({ ...field, size: size * share }))
        const resizedSince = startOfDay(next.PLATNOSTOD)
        // resizedSince is the day on which the block became smaller, so the larger sizes stay
        // valid for the seasons before it.
        await EagriLandAreasApi.updateFields.call({ code, square, fields, resizedSince })
      } else if (!mend || mend === 'end')
        await FieldsApi.updateFieldValidity.call({ _id, valid_from, valid_to: endOfDay(until ?? new Date()) })
    })
}

const halves = [block('1/1', 0, 3, next), block('1/2', 300, 3, next)]
/** Where the fields lie that the farmer has on a block. */
const made = {
  whole: { 1: [0, 6] },
  listed: { A: [0, 2], B: [2, 4] },
  'listed, and too large for its half': { A: [0, 2], B: [3, 4] },
  'listed, and both in one half': { A: [0, 2], B: [-1, 4] },
  drawn: { A: [0, 2], B: [2, 4] },
  'drawn before the block': { A: [0, 2], B: [2, 4] },
} satisfies Record<string, Parameters<typeof follow>[3]>
test.each<[string, made: keyof typeof made, after: PortalBlock[], told: string[], fields: string[]]>([
  ['is divided', 'whole', halves, ['1 choose'], ['1 3', '1 1/2 3']],
  ['has another number, and is smaller', 'whole', [block('1/9', 0, 3, next)], ['1 choose'], ['1 3']],
  [
    'is divided between the fields',
    'listed',
    [block('1/1', 0, 2, next), block('1/2', 200, 4, next)],
    ['A place', 'B place'],
    ['A 2', 'B 4'],
  ],
  ['is divided', 'listed', halves, ['A place', 'B place'], ['A 2', 'B - nová parcela (1) 1', 'B - nová parcela (2) 3']],
  ['has another number, and is smaller', 'listed', [block('1/9', 0, 3, next)], ['A place', 'B place'], ['A 1', 'B 2']],
  ['is smaller', 'listed', [block('1', 0, 3, next)], ['A resize', 'B resize'], ['A 1', 'B 2']],
  [
    'is divided, and half of it keeps its number',
    'listed',
    [block('1', 0, 3, next), halves[1]!],
    ['A place', 'B place'],
    ['A 2', 'B 4'],
  ],
  ['is divided', 'listed, and too large for its half', halves, ['A place', 'B place'], ['A 2', 'B 3']],
  [
    'is divided, and half of it keeps its number',
    'listed, and both in one half',
    [block('1', 0, 3, next), halves[1]!],
    ['A place', 'B place'],
    ['A 1', 'B 2'],
  ],
  ['is gone', 'listed', [], ['A end', 'B end'], []],
  ['is divided', 'drawn', halves, ['B divide'], ['A 2', 'B - nová parcela (1) 1', 'B - nová parcela (2) 3']],
  [
    'is divided, and half of it keeps its number',
    'drawn',
    [block('1', 0, 3, next), halves[1]!],
    ['B divide'],
    ['A 2', 'B - nová parcela (1) 1', 'B - nová parcela (2) 3'],
  ],
  ['is smaller', 'drawn', [block('1', 0, 3, next)], ['B redraw'], ['A 2', 'B 1']],
  ['is smaller', 'drawn before the block', [block('1', 0, 3, next)], ['B redraw'], ['A 2', 'B 1']],
  ['is gone', 'drawn before the block', [], ['A end', 'B end'], []],
])(
  'who does what he is told when a block %s keeps name, group, crop and work of fields that are %s',
  async (how, kind, after, told, expected) => {
    // The far block stays the same throughout. With it the list is never empty, so even the rows
    // in which block 1 is gone are an ordinary update of a farm that still has land.
    const { as, update, change, grown } = await farm(`${(how + kind).replace(/\W/g, '')}@farma.cz`)
    const far = block('7', 3000, 5)
    await update([block('1', 0, 6), far])
    const places: Parameters<typeof follow>[3] = made[kind]
    if (kind !== 'whole') {
      const { _id, created: _, ...whole } = as(() => Fields.findOne(ownedWhere({ name: '1' })))!
      // The second field is a copy of the first, so both begin with the outline of the whole block
      // and differ only in name and size. In the rows that are called drawn, each gets its own
      // outline next.
      change('1', { name: 'A', size: 2, can_update: false })
      as(() => Fields.insert({ ...whole, name: 'B', size: 4, can_update: false }))
    }
    for (const [name, [from, hectares]] of Object.entries(places))
      if (kind.startsWith('drawn'))
        change(name, {
          polygon: soundOutline(outlineIn(block('x', from * 100, hectares).record)!),
          ...(kind !== 'drawn' && { land_area: {} }),
        })
    const began = as(() => Fields.find(ownedWhere({ name: { $in: Object.keys(places) } })).fetch())
    as(() => {
      const land_areas = began.map(({ _id, size = 0 }) => ({ land_area_id: _id, covered_area: size }))
      FieldsGroups.insert({ name: 'Hon', land_areas, covered_area: 6 })
    })
    const crops: Record<string, string> = kind === 'whole' ? { 1: '105' } : { A: '105', B: '260' }
    // One harvest in the past and one next year. The first shows that history stays as it was, the
    // second that the plans have moved on to the fields that exist afterwards.
    for (const year of [2025, new Date().getFullYear() + 1]) sow(as, crops, year)
    const before = (await grown(2025)).map(hectares => expect.closeTo(hectares, 1))
    // new land might be what was entered without an outline; here all of it was the farm's before
    const typed = as(() => Fields.insert({ name: 'Psané', size: 3, valid_from: new Date('2024-01-01') }))

    let { lost = [], ...others } = await update([...after, far])
    expect(lost.map(({ name, mend }) => `${name} ${mend}`)).toEqual(told)
    // Following the advice can lead to a new one, for instance when a field that was put on a
    // block has to be resized there. After at most three rounds nothing may be left to tell.
    for (let times = 0; lost.length && times < 3; times++) {
      expect(others).not.toHaveProperty('written')
      await follow(as, lost, after, places)
      ;({ lost = [], ...others } = await update([...after, far]))
    }
    expect(others).not.toHaveProperty('written')
    const ofBlock = { _id: { $ne: typed }, name: { $ne: '7' } }
    // Fields that go on from one that ends today start tomorrow, so the land of tomorrow is read.
    // The entry without an outline and the far field are left out, as no advice was given for
    // them.
    const now = as(() =>
      Fields.find({ $and: [currentLand(addDays(new Date(), 1))], ...ofBlock }, { sort: { name: 1 } }).fetch(),
    )
    const ids = now.map(({ _id }) => _id)
    const hectares = now.map(({ name, size = 0 }) => `${name} ${round(size, 1)}`)
    expect([lost, hectares, await grown(2025)]).toEqual([[], expected, before])
    const sown = as(() =>
      FieldCrops.find({ ...alive, land_area_id: { $in: ids }, valid_to: { $gt: new Date() } }).fetch(),
    )
    // Equal lists of ids mean that each field has exactly one crop for next year: none was
    // forgotten when a field was divided, and none was copied twice.
    expect(sown.map(({ land_area_id }) => land_area_id).sort()).toEqual(ids.toSorted())
    // Where the block is gone, the fields have ended and nothing is left in the group to compare.
    if (!ids.length) return
    const group = as(() => FieldsGroups.findOne(ownedWhere()))!
    expect(group.land_areas.map(({ land_area_id }) => land_area_id).sort()).toEqual(ids.toSorted())
    // what was done hangs on the field that it was done on
    const former = await as(() => FieldsApi.getFormerLand.call(ids))
    const known = [...ids, ...former.map(({ _id }) => _id)]
    // Every field from the beginning must be found again, either as one that still exists or as
    // former land of one. Otherwise works entered on it would no longer appear anywhere.
    expect(known).toEqual(expect.arrayContaining(began.map(({ _id }) => _id)))
  },
)

test.each<[string, after: PortalBlock[], since: string[]]>([
  ['one has become smaller and the other is lost', [block('1', 0, 5, spring)], ['1 5', '2 4']],
  ['both were joined under a new number', [block('3', 0, 10, spring)], ['3 10']],
  ['one has joined the other', [block('1', 0, 10, spring)], ['1 10']],
  [
    'one was divided',
    [block('1/1', 0, 3, spring), block('1/2', 300, 3, spring), block('2', 600, 4)],
    ['1/1 3', '1/2 3', '2 4'],
  ],
  [
    'one has given away a half',
    [block('1', 0, 3, spring), block('1/2', 300, 3, spring), block('2', 600, 4)],
    ['1 3', '1/2 3', '2 4'],
  ],
  ['another one has come', [block('1', 0, 6), block('2', 600, 4), block('7', 3000, 5, spring)], ['1 6', '2 4', '7 5']],
])('lists and check of blocks have what there was on a past day, though %s since', async (what, after, since) => {
  // The registry may send the versions of a block or only its present state. The name of the
  // function goes into the address, so each variant has a farm of its own.
  const withPast = (each: PortalBlock) => ({ ...each, versions: [each.record] })
  const onlyNow = (each: PortalBlock) => each
  for (const told of [withPast, onlyNow]) {
    const { as, update } = await farm(`${what.replace(/\W/g, '')}.${told.name}@farma.cz`)
    await update([block('1', 0, 6), block('2', 600, 4)].map(told))
    // Sets the day on which the blocks became known before the one that is asked for in June 2024.
    // Without versions there is little else to show that the farm had them then.
    as(() => EagriLandAreas.update(ownedWhere(), { $set: { created: new Date('2024-02-01') } }, { multi: true }))
    await update(after.map(told))
    const blocksOn = async (validIn: Date) => {
      const { landAreas } = await as(() => EagriLandAreasApi.getLandAreasFiltered.call({ validIn }))
      return landAreas.map(({ land_area, size }) => `${land_area!.ZKOD} ${size}`).sort()
    }
    const day = new Date('2024-06-15')
    expect([await blocksOn(day), await blocksOn(new Date('2025-06-15'))]).toEqual([['1 6', '2 4'], since])
    // Compares fields and blocks on the same past day. Both sides must be 10 ha with no mismatch
    // and nothing missing, even where the fields have been divided or joined since.
    const check = await as(() => EagriLandAreasApi.checkFields.call({ eagriUserName: '-1', validIn: day }))
    const { activeFieldsArea, landAreasArea, mismatchFields, missingLandAreas } = check
    expect([activeFieldsArea, landAreasArea].map(size => round(size, 2))).toEqual([10, 10])
    expect([mismatchFields, missingLandAreas]).toEqual([[], []])
  }
})

test.each<[string, after: PortalBlock[], less: unknown, planned: number[][]]>([
  ['has lost a third', [block('1', 0, 6, spring)], [{ name: '1', hectares: 6 }], [[6], [6], [2]]],
  ['is measured anew', [block('1', 0, 8.7, spring)], undefined, [[8.7], [8], [2]]],
  [
    'has given a third to another one',
    [block('1', 0, 6, spring), block('1/2', 600, 3, spring)],
    undefined,
    [
      [6, 3],
      [5.33, 2.67],
      [1.33, 0.67],
    ],
  ],
])(
  'who has a field that follows its block is told once of less land when that %s, and plans no more than there is',
  async (how, after, less, planned) => {
    const { as, update } = await farm(`${how.replace(/\W/g, '')}.ubylo@farma.cz`)
    const far = block('2', 3000, 4)
    await update([block('1', 0, 9), far])
    const land_area_id = as(() => Fields.findOne(ownedWhere({ name: '1' })))!._id
    // Three plans on a field of 9 ha: for all of it, for a little less and for a small part. If 6
    // ha are left, they become 6, 6 and 2. If the field is divided 6 to 3, each plan is shared out
    // in that ratio, so 8 becomes 5.33 and 2.67.
    const plans = as(() =>
      [9, 8, 2].map(covered_area => {
        const day = addDays(new Date(), 30)
        const plan = { activity_type: 'spraying', planned: true, done: false, from_date: day, to_date: day }
        return Activities.insert({ ...plan, land_areas: [{ land_area_id, covered_area }] })
      }),
    )
    // Two crops that share the field, 6 and 3 ha. Unlike the plans, which are only cut down, they
    // keep their shares of two thirds and one third of whatever the field has later.
    const crops = as(() =>
      [6, 3].map(covered_area =>
        FieldCrops.insert({
          land_area_id,
          covered_area,
          crop_id: `${covered_area}`,
          valid_from: new Date('2024-03-01'),
        }),
      ),
    )
    // Copies of the plans from before the change, as a device would hold them that has been
    // offline since.
    const seen = plans.map(plan => Activities.findOne(plan)!)
    // The loss is reported by the first load and not by the second. Rows in which the farm has
    // lost nothing worth telling expect undefined both times.
    for (const told of [less, undefined]) expect((await update([...after, far])).less).toEqual(told)
    const areasOf = (plan: string) => Activities.findOne(plan)!.land_areas!.map(area => round(area.covered_area!, 2))
    expect(plans.map(plan => areasOf(plan).sort((one, other) => other - one))).toEqual(planned)
    const standing = FieldCrops.find({ _id: { $in: crops } }).map(crop => crop.covered_area!)
    const size = Fields.findOne(land_area_id)!.size!
    expect(
      standing.map(hectares => round(hectares, 2)),
      'two crops have what the field has',
    ).toEqual([2 / 3, 1 / 3].map(share => round(size * share, 2)))
    // a phone has seen them before that, and sends only now what was done then
    const day = new Date('2024-06-01')
    for (const opened of seen) {
      const { _id, done, from_date, to_date } = opened
      // Sends the old state along, both the changed values and the whole plan as it was opened.
      // The work is dated June 2024, when the field still had 9 ha, so the areas must be those of
      // that day and not the reduced ones.
      const edits = { _id, done: true, from_date: day, to_date: day, before: { done, from_date, to_date }, opened }
      await as(() => ActivitiesApi.submitActivity.call(edits))
    }
    expect(plans.map(areasOf)).toEqual([[9], [8], [2]])
  },
)

test('land that a field drawn by hand has lost is told when that is divided since', async () => {
  const { as, update, change } = await farm('odkresby@farma.cz')
  await update([block('1', 0, 6), block('2', 600, 4)])
  change('2', { can_update: false })
  const left = [block('1', 0, 6), block('2', 600, 1, spring)]
  expect(await update(left)).toMatchObject({ lost: [{ name: '2', mend: 'redraw' }] })
  const outline = (east: number, hectares: number) => soundOutline(outlineIn(block('x', east, hectares).record)!)
  const { _id } = as(() => Fields.findOne(ownedWhere({ name: '2' })))!
  await as(() => FieldsApi.createNewFieldsFromPolygons.call(_id, [outline(600, 2), outline(800, 2)]))
  // The block now ends at 700 m. The part from 600 to 800 m still has a hectare on it and should
  // be redrawn, while the one from 800 to 1000 m has nothing left and should end.
  expect((await update(left)).lost?.map(({ mend }) => mend).sort()).toEqual(['end', 'redraw'])
})
