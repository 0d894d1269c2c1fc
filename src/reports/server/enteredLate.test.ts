/*
 * Checks that it makes no difference whether a crop is entered, corrected, shortened or deleted
 * before its field's land is redrawn or afterwards. The usual pattern builds two blocks of equal
 * sizes, applies the same change to both, does the work on the crop before it on one and after it
 * on the other, and compares what `told` returns. Other tests compare a block with itself, before
 * and after a correction and its undoing. The tests share one server and its collections, and
 * nothing is cleared between them, so a block is told apart by its code, which has to differ from
 * test to test.
 */
import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'
import { CropPlanApi } from '../../crops/data/cropPlan.ts'
import '../../crops/server/index.ts'
import '../../eagri/server/index.ts'
import { FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { noteKept } from '../../fields/server/keptEarlier.ts'
import { knowCrops } from '../../fields/server/testing.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import './index.ts'
import { names, testFarm } from './testFarm.ts'

const { server, jana, newField, arrange } = await testFarm()
afterAll(() => server.close())
const { wheat, rye, rape } = names
knowCrops(wheat, rye, rape)

/**
 * Without an offset these times are read as local time. The wheat stands from October to the last
 * millisecond of August, so the changes below, dated November 2025 to April 2026, fall while it
 * grows.
 */
const sown = { valid_from: new Date('2025-10-05T00:00'), valid_to: new Date('2026-08-31T23:59:59.999') }
/**
 * What the caller passes comes last and wins over the defaults. A correction that gives only `_id`
 * and `crop_id` still sends the dates of `sown`, so it also sets a shortened crop back to its full
 * time; several tests undo a correction this way.
 */
const submit = (crop: object) =>
  jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, { ...sown, alone: true, ...crop })
/**
 * Unlike `submit` this sends no dates, so the server has to settle from when the corrected crop
 * grew.
 */
const putRight = (_id: string, crop_id: string) =>
  jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, { _id, crop_id })
/**
 * Matches the exact start of `sown`, so a crop of another season on the same field is not taken
 * for it. The `!` means a caller must know that such a crop is there and not archived.
 */
const cropOf = (land_area_id: string) =>
  FieldCrops.findOne({ land_area_id, archived: null, valid_from: sown.valid_from })!

/** What stands on each field of the block, and what the sequence of crops says of it. */
async function told(code: string, season = 2026) {
  // Former fields are included along with present ones. Results are compared by position, and the
  // names and ids of two blocks differ, so the order comes from start and size.
  const fields = Fields.find({ 'land_area.ZKOD': code }, { sort: { valid_from: 1, size: 1 } }).fetch()
  const year = { from: new Date(`${season}-01-01T00:00`), to: new Date(`${season}-12-31T23:59`) }
  // The report covers more than one block, hence the filter by `row.code` below.
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)
  // Ids are left out because two blocks can't share them. For the same reason `passed_on` counts
  // only as set or not set.
  return {
    crops: fields.map(({ _id, size }) => ({
      size,
      grown: FieldCrops.find({ land_area_id: _id, archived: null }, { sort: { valid_from: 1 } }).map(
        ({ crop_id, varieties, covered_area, valid_from, valid_to, passed_on, show_first_year_in_report }) =>
          [crop_id, varieties, covered_area, valid_from, valid_to, !!passed_on, show_first_year_in_report], // prettier-ignore
      ),
    })),
    sequence: rows.flatMap(row => (row.code === code ? [[row.crop, row.coveredAreaHa, row.crop_from]] : [])),
  }
}

/**
 * A change gets the code of a block and must work on any block freshly made with the sizes beside
 * it, as it is run on several. The wording matters too: later tests pick their cases by the words
 * "joined" and "neighbour", so rewording a name can silently drop it from them.
 */
const changes: [what: string, sizes: number[], change: (code: string) => Promise<unknown>][] = [
  ['has less land', [42], code => arrange(code, [['Zbytek', 33]], '2025-11-01')],
  [
    'has less land twice',
    [42],
    async code => {
      // The land goes from 42 to 33 and then to 20, so what is entered on the first field has to
      // pass through a field that is itself a former one by now.
      await arrange(code, [['Zbytek', 33]], '2025-11-01')
      await arrange(code, [['Zbytek zbytku', 20]], '2025-12-01')
    },
  ],
  [
    'was divided, and one part again',
    [42],
    async code => {
      // Ids come back in the order of the list, so `kept` is part I. Sent again with its `_id` and
      // size it goes on as it is, while II, no longer listed, gives way to IIa and IIb: 8 + 4 =
      // 12.
      const [kept] = await arrange(code, [['I', 30], ['II', 12]], '2025-11-01') // prettier-ignore
      const parts = [['IIa', 8], ['IIb', 4]].map(([name, size]) => ({ name, size, valid_from: new Date('2025-12-01T00:00') })) // prettier-ignore
      const fields = [{ _id: kept, name: 'I', size: 30 }, ...parts]
      await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields })
    },
  ],
  [
    'gave land to a new one, as its neighbour did',
    [6, 4],
    async code => {
      // Sorted by size, largest first, so `one` has 6 ha and `other` 4.
      const [one, other] = Fields.find({ 'land_area.ZKOD': code }, { sort: { size: -1 } }).fetch()
      // The third element ties an entry to an existing field. 6 becomes 4 and 4 becomes 3, which
      // leaves 2 + 1 = 3 for the new III.
      await arrange(code, [['I', 4, one!._id], ['II', 3, other!._id], ['III', 3]], '2025-11-01') // prettier-ignore
    },
  ],
  [
    'and its neighbour became two others',
    [4, 3.5],
    code => arrange(code, [['I', 5], ['II', 2.5]], '2025-11-01'), // prettier-ignore
  ],
  [
    'and those beside it had the land of a third one',
    [6, 4, 3],
    code => {
      // The field of 3 ha is not listed, and its land goes to the other two: 6 + 1 = 7 and 4 + 2 =
      // 6. Both entries keep their `_id` and carry no start of their own, so the day of the change
      // is given by `resizedSince`.
      const [one, other] = Fields.find({ 'land_area.ZKOD': code }, { sort: { size: -1 } }).fetch()
      const fields = [{ _id: one!._id, name: 'I', size: 7 }, { _id: other!._id, name: 'II', size: 6 }] // prettier-ignore
      const resizedSince = new Date('2025-11-01T00:00')
      return jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields, resizedSince })
    },
  ],
  [
    'was divided, and all parts were drawn anew',
    [42],
    async code => {
      // Sizes can't settle the descent either: no choice of 20, 14 and 8 adds up to 30 or to 12.
      await arrange(code, [['I', 30], ['II', 12]], '2025-11-01') // prettier-ignore
      // nobody says which of these has whose land
      await arrange(code, [['A', 20], ['B', 14], ['C', 8]], '2025-12-01') // prettier-ignore
    },
  ],
  ['was joined with another', [4, 3.5], code => arrange(code, [['Spolu', 7.5]], '2025-11-01')],
  [
    'was joined with another, and divided anew',
    [4, 3.5],
    async code => {
      // 4 + 3.5 = 7.5, divided again as 5 + 2.5, so neither former size comes back.
      await arrange(code, [['Spolu', 7.5]], '2025-11-01')
      await arrange(code, [['I', 5], ['II', 2.5]], '2025-12-01') // prettier-ignore
    },
  ],
]
/**
 * Ids are returned in the order of `sizes`, which lets tests address a field by its index.
 */
const fieldsOf = (code: string, sizes: number[]) => sizes.map((size, i) => newField(`${code} ${i}`, size, code))

test.each(changes)(
  'a crop that is entered once its field %s goes on as if it had been there',
  async (what, sizes, change) => {
    const [early, late] = [`Včas ${what}`, `Pozdě ${what}`]
    for (const land_area_id of fieldsOf(early, sizes)) await submit({ land_area_id, crop_id: wheat })
    await change(early)
    // The ids are kept from before the change, so the crops below are entered on fields that the
    // change has since cut down, divided or joined.
    const fields = fieldsOf(late, sizes)
    await change(late)
    for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
    const expected = await told(early)
    // Two empty sequences would be equal as well, and the comparison would prove nothing.
    expect(expected.sequence.length).toBeGreaterThan(0)
    expect(await told(late)).toEqual(expected)
  },
)

test.each(changes)(
  'a crop that is put right once its field %s is so on what that became',
  async (what, sizes, change) => {
    const [early, late] = [`Hned ${what}`, `Potom ${what}`]
    const varieties = [{ variety: 'Julie', share: 100 }]
    for (const land_area_id of fieldsOf(early, sizes)) await submit({ land_area_id, crop_id: rye, varieties })
    await change(early)
    const fields = fieldsOf(late, sizes)
    for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
    await change(late)
    // The list of crops is looked up once, before the first correction, so what one correction
    // does to other rows can't alter which ones are corrected next.
    for (const { _id } of fields.map(cropOf)) await submit({ _id, crop_id: rye, varieties })
    expect(await told(late)).toEqual(await told(early))
  },
)

// Pairs each change with two ends. On 2026-03-21 the crop was still there when the land changed;
// on 2025-10-20 it was already gone, so the correction has to take it away again from the fields
// that came later.
test.each(
  changes.flatMap(([what, ...change]) =>
    ['2026-03-21', '2025-10-20'].map((end): [...(typeof changes)[number], string] => [what, ...change, end]),
  ),
)('the end of a crop is put right once its field %s', async (...row) => {
  const [what, sizes, change, end] = row
  const valid_to = new Date(`${end}T23:59:59.999`)
  // The end is part of the code because the same change runs twice, and both runs would otherwise
  // put their fields on one block.
  const [early, late] = [`Jinak ${what} ${end}`, `Oprava ${what} ${end}`]
  for (const land_area_id of fieldsOf(early, sizes)) await submit({ land_area_id, crop_id: wheat, valid_to })
  await change(early)
  const fields = fieldsOf(late, sizes)
  for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
  await change(late)
  for (const { _id } of fields.map(cropOf)) await submit({ _id, crop_id: wheat, valid_to })
  expect(await told(late)).toEqual(await told(early))
  // and as it was entered
  for (const { _id } of fields.map(cropOf)) await submit({ _id, crop_id: wheat })
  // A question about the former field must find one crop with its full dates, though the land
  // changed in between. Matching against an array also checks its length, so a second row would
  // fail.
  for (const fieldId of fields) {
    const asked = { fieldId, fromDate: sown.valid_from, toDate: sown.valid_to }
    const found = await jana.call<object[]>(FieldCropsApi.getFieldCropsByDateAndField.name, asked)
    expect(found).toMatchObject([{ ...sown, crop_id: wheat, land_area_id: fieldId }])
  }
})

const joined = changes.filter(([what]) => what.includes('joined'))
/**
 * `undefined` stands for deletion, which has its own call; the other cases are fields laid over
 * the wheat in `submit`.
 */
const onOneField: [what: string, is: object | undefined][] = [
  ['is put right', { crop_id: rye }],
  ['was harvested before that', { valid_to: new Date('2025-10-20T23:59:59.999') }],
  ['is deleted', undefined],
]
// The sizes are left out of the row because both joined changes use 4 and 3.5, which the test
// writes out itself. A joined change with other sizes would need them passed on.
test.each(joined.flatMap(change => onOneField.map(([what, is]) => [what, change[0], is, change[2]] as const)))(
  'a crop that %s on one field that %s leaves the other its own',
  async (what, how, is, change) => {
    const [early, late] = [`Předem ${what} ${how}`, `Dodatečně ${what} ${how}`]
    const [larger, smaller] = fieldsOf(early, [4, 3.5])
    await submit({ land_area_id: larger, crop_id: wheat })
    // For the case of deletion the smaller field gets no crop at all here, which is what the other
    // block must look like once its crop is removed.
    if (is) await submit({ land_area_id: smaller, crop_id: wheat, ...is })
    await change(early)
    const fields = fieldsOf(late, [4, 3.5])
    for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
    await change(late)
    // Only the crop of the smaller field is touched from here on. The joined field has land of
    // both, so the share of the larger one must stay as it was.
    const { _id } = cropOf(fields[1]!)
    const before = await told(late)
    if (is) await submit({ _id, crop_id: wheat, ...is })
    else await jana.call(CropPlanApi.remove.name, [_id])
    expect(await told(late)).toEqual(await told(early))
    // and as it was entered
    if (is) await submit({ _id, crop_id: wheat })
    else await jana.call(CropPlanApi.putBack.name, [_id])
    expect(await told(late)).toEqual(before)
  },
)

test.each(changes)(
  'a crop that is deleted once its field %s is gone there too, until it is put back',
  async (...row) => {
    const [what, sizes, change] = row
    const code = `Smazané ${what}`
    const fields = fieldsOf(code, sizes)
    for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
    await change(code)
    const before = await told(code)
    // Read before the removal, since `cropOf` passes over archived rows and the same ids are
    // needed to put the crops back.
    const ids = fields.map(id => cropOf(id)._id)
    await jana.call(CropPlanApi.remove.name, ids)
    // Only the crops of the first fields were named in the call, yet nothing may be left on the
    // fields that came of them either.
    expect((await told(code)).crops.flatMap(({ grown }) => grown)).toEqual([])
    await jana.call(CropPlanApi.putBack.name, ids)
    expect(await told(code)).toEqual(before)
  },
)

test.each(changes.flatMap(change => [2025, 2026].map(season => [change[0], season, change] as const)))(
  'a crop of a group, one field of which %s, is put right for %s as those of the fields are',
  async (what, season, [, sizes, change]) => {
    // Runs the same steps with one crop on a group or with one crop on each field, and returns the
    // sequence after each step. Comparing the two lists shows at which step they part.
    const sequencesOf = async (inGroup: boolean) => {
      const code = `${inGroup ? 'Hon' : 'Pole'} ${what} ${season}`
      const fields = fieldsOf(code, sizes)
      const land_areas = fields.map((land_area_id, i) => ({ land_area_id, covered_area: sizes[i] }))
      if (inGroup) await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, { name: code, land_areas })
      const group = inGroup && { land_areas_group_id: FieldsGroups.findOne({ name: code })!._id }
      // A place serves both as part of what is submitted and as the selector that finds the crop
      // again, so the steps below need not know which kind it is.
      const places = group ? [group] : fields.map(land_area_id => ({ land_area_id }))
      // For 2025 the crop runs from 2024-10-05 to 2025-08-05 and is over before the land changes;
      // for 2026 it stands through the change.
      const valid = { valid_from: new Date(`${season - 1}-10-05T00:00`), valid_to: new Date(`${season}-08-05T00:00`) }
      for (const place of places) await submit({ ...place, ...valid, crop_id: wheat })
      await change(code)
      const found: unknown[] = []
      // The default sort compares rows as strings. That is enough here, as the order of the rows
      // has no meaning and only has to be the same in both runs.
      const find = async () => found.push((await told(code, season)).sequence.sort())
      for (const place of places) {
        const { _id } = FieldCrops.findOne({ ...place, archived: null })!
        await submit({ _id, ...valid, crop_id: rye })
      }
      await find()
      for (const place of places) {
        const { _id } = FieldCrops.findOne({ ...place, archived: null })!
        await submit({ _id, ...valid, crop_id: rye, varieties: [{ name: 'Dankowskie' }] })
      }
      // In the group run nobody entered a crop on this field itself, so the lookup relies on the
      // server having made one for it by now.
      const { _id } = FieldCrops.findOne({ land_area_id: fields[0], archived: null })!
      await submit({ _id, ...valid, crop_id: rape })
      await find()
      const [part] = Fields.find({ 'land_area.ZKOD': code, valid_to: null }, { sort: { size: 1 } }).fetch()
      const onPart = FieldCrops.findOne({ land_area_id: part!._id, archived: null })
      // A crop that ended before the change may have left nothing on the present part. The step is
      // then skipped but the sequence is still recorded, which keeps both lists in step.
      if (onPart) await putRight(onPart._id, wheat)
      await find()
      for (const undo of [CropPlanApi.remove, CropPlanApi.putBack]) {
        await jana.call(undo.name, [_id])
        await find()
      }
      return found
    }
    expect(await sequencesOf(true)).toEqual(await sequencesOf(false))
  },
)

/**
 * Whose the crops of fields are, as noted and as found again where nobody has noted it. Land that was there for an instant had
 * kept none then.
 */
function whoseCrops() {
  // Dates are compared as numbers because two `Date` objects with the same time are not equal by
  // identity. Crops whose group crop has been archived are dropped as well.
  const told = () =>
    FieldCrops.find({ kept_of: { $ne: null }, archived: null })
      .fetch()
      .filter(({ valid_from, valid_to }) => Number(valid_from) !== Number(valid_to))
      .map(({ _id, kept_of }) => [_id, kept_of])
      .filter(([, ofGroup]) => !FieldCrops.findOne(ofGroup)!.archived)
  // Must be read before the update, which wipes `kept_of` from the whole collection, rows left by
  // earlier tests included. `noteKept` then has to find them again from the remaining data.
  const noted = told()
  FieldCrops.update({ kept_of: { $ne: null } }, { $unset: { kept_of: true } }, { multi: true })
  noteKept()
  return { noted, found: told() }
}

test.each(changes)(
  'a crop that a field kept of its group before that was noted is found once the field %s',
  async (...row) => {
    const [what, sizes, change] = row
    const code = `Dřív ${what}`
    const land_areas = fieldsOf(code, sizes).map((land_area_id, i) => ({ land_area_id, covered_area: sizes[i] }))
    await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, { name: code, land_areas })
    const { _id: land_areas_group_id } = FieldsGroups.findOne({ name: code })!
    await submit({ land_areas_group_id, crop_id: wheat })
    // A second crop of the group, harvested in August 2025, so that one which was over before the
    // change is covered as well as the wheat that stood through it.
    await submit({
      land_areas_group_id,
      crop_id: rye,
      valid_from: new Date('2024-10-05T00:00'),
      valid_to: new Date('2025-08-05T00:00'),
    })
    await change(code)
    const { noted, found } = whoseCrops()
    expect(noted.length).toBeGreaterThan(0)
    expect(found).toEqual(noted)
  },
)

test('what is put right for a group leaves alone what a field had sown itself, though that came to the group later', async () => {
  const [[member], [own]] = [fieldsOf('Starý člen', [6]), fieldsOf('Nový člen', [3])]
  const land = (ids: unknown[]) => ids.map(land_area_id => ({ land_area_id, covered_area: 3 }))
  await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, { name: 'Areál', land_areas: land([member]) })
  const { _id } = FieldsGroups.findOne({ name: 'Areál' })!
  await submit({ land_areas_group_id: _id, crop_id: wheat })
  // The same crop with the same dates as the group's, entered while this field was not yet a
  // member. Neither crop nor dates tell the two apart, only where each was entered.
  await submit({ land_area_id: own, crop_id: wheat })
  await jana.call(FieldsGroupsApi.createOrUpdateFieldsGroup.name, {
    _id,
    name: 'Areál',
    land_areas: land([member, own]),
  })
  // Counted from the day of the run, so the division comes after the field joined the group
  // whenever the test is run.
  await arrange('Nový člen', [['I', 2], ['II', 1]], dayOf(addDays(new Date(), 60))) // prettier-ignore
  noteKept()
  const before = await told('Nový člen')
  const ofGroup = FieldCrops.findOne({ land_areas_group_id: _id, archived: null })!
  // Neither the correction nor the removal of the group's crop may reach the wheat that the field
  // had sown itself.
  await putRight(ofGroup._id, rye)
  expect(await told('Nový člen')).toEqual(before)
  await jana.call(CropPlanApi.remove.name, [ofGroup._id])
  expect(await told('Nový člen')).toEqual(before)
})

test.each(changes)('another crop that follows one of years once its field %s does so there too', async (...row) => {
  const [what, sizes, change] = row
  const [early, late] = [`Včas jiná ${what}`, `Pozdě jiná ${what}`]
  const former = {
    crop_id: rye,
    valid_from: new Date('2022-04-01T00:00'),
    valid_to: null,
    show_first_year_in_report: true,
  }
  const follow = async (fields: readonly string[]) => {
    for (const land_area_id of fields) {
      // Found by crop, as this one began in 2022 and `cropOf` looks only for the start of `sown`.
      const { _id: follows } = FieldCrops.findOne({ land_area_id, crop_id: rye })!
      await jana.call(CropPlanApi.follow.name, { crop_id: wheat, valid_from: sown.valid_from, valid_to: null, follows })
    }
  }
  // Both blocks get their rye before either changes, so the only difference is whether wheat
  // follows before the change or after it.
  const [before, after] = [fieldsOf(early, sizes), fieldsOf(late, sizes)]
  for (const land_area_id of [...before, ...after]) await submit({ land_area_id, ...former })
  await follow(before)
  await change(early)
  await change(late)
  await follow(after)
  expect(await told(late)).toEqual(await told(early))
})

test('a crop that has an entry of its own on what its field has become does not grow there twice', async () => {
  const [land_area_id] = fieldsOf('Zapsané znovu', [42])
  const [rest] = await arrange('Zapsané znovu', [['Zbytek', 33]], '2025-11-01')
  await submit({ land_area_id: rest, crop_id: wheat })
  // Looks at the part of 33 ha alone, since the former field does gain a row from the late entry.
  const grown = async () => (await told('Zapsané znovu')).crops.find(({ size }) => size === 33)
  const before = await grown()
  await submit({ land_area_id, crop_id: wheat, alone: false })
  expect(await grown()).toEqual(before)
  const { _id } = cropOf(land_area_id!)
  // To rye and back again: the part has its own wheat, which neither step may replace or double.
  for (const crop_id of [rye, wheat]) await submit({ _id, crop_id, alone: false })
  expect(await grown()).toEqual(before)
})

test('what joined fields have become may have another crop by then, beside which nothing is put back', async () => {
  const fields = fieldsOf('Zaseté', [4, 3.5])
  for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
  const [joined] = await arrange('Zaseté', [['Spolu', 7.5]], '2025-11-01')
  const ids = fields.map(id => cropOf(id)._id)
  await jana.call(CropPlanApi.remove.name, ids)
  // Starts in March and so overlaps the removed wheat, which would have stood until the end of
  // August.
  await submit({ land_area_id: joined, crop_id: rape, valid_from: new Date('2026-03-10T00:00') })
  const before = await told('Zaseté')
  // The call doesn't reject here; it answers with a string for each crop, and the block stays as
  // it was.
  expect(await jana.call(CropPlanApi.putBack.name, ids)).toEqual(ids.map(() => expect.any(String)))
  expect(await told('Zaseté')).toEqual(before)
})

test('what a field has become may have another crop by then, which stays alone', async () => {
  const [field] = fieldsOf('Obsazené', [42])
  const [rest] = await arrange('Obsazené', [['Zbytek', 33]], '2025-11-01')
  await submit({ land_area_id: rest, crop_id: rape, valid_from: new Date('2026-03-10T00:00') })
  const before = await told('Obsazené')
  // The wheat would stand until August 2026 on land where rape starts on 2026-03-10. The
  // comparison after it makes sure that the refused entry left nothing half done.
  await expect(submit({ land_area_id: field, crop_id: wheat })).rejects.toMatchObject({ error: 409 })
  expect(await told('Obsazené')).toEqual(before)
  // what had left the land by then is in nobody's way
  await submit({ land_area_id: field, crop_id: wheat, valid_to: new Date('2025-10-31T00:00') })
})

test.each(changes)('no second crop is entered for a time before its field %s', async (...row) => {
  const [what, sizes, change] = row
  const code = `Dřívější ${what}`
  for (const land_area_id of fieldsOf(code, sizes))
    await submit({ land_area_id, crop_id: wheat, valid_to: new Date('2025-10-20T23:59:59.999') })
  await change(code)
  const before = await told(code)
  const { _id: land_area_id } = Fields.findOne({ 'land_area.ZKOD': code, valid_to: null, archived: null })!
  // Without a start of its own it begins on 2025-10-05 like the first crop and overlaps it until
  // 2025-10-20. The field it is entered on only came about later, so the server has to look at
  // what its land had before.
  const second = { land_area_id, crop_id: rye, valid_to: new Date('2025-10-25T23:59:59.999') }
  await expect(submit(second)).rejects.toMatchObject({ error: 409 })
  expect(await told(code)).toEqual(before)
  // once the first was harvested the land was free
  await submit({ ...second, valid_from: new Date('2025-10-21T00:00') })
})

test.each(changes)('a crop that was sown before its field %s has followed others with rough ends', async (...row) => {
  const [what, sizes, change] = row
  const code = `Po jarním ${what}`
  const valid_to = new Date('2025-10-31T23:59:59.999')
  // Both earlier crops nominally end on 2025-10-31, more than three weeks after the wheat is sown.
  // Such an overlap must not block the wheat, though it is entered with `alone` set.
  const spring = { crop_id: rye, valid_from: new Date('2025-03-15T00:00'), valid_to }
  const catchCrop = {
    crop_id: rape,
    fertilizer: true,
    valid_from: new Date('2025-08-20T00:00'),
    valid_to,
    alone: false,
  }
  for (const land_area_id of fieldsOf(code, sizes))
    for (const crop of [spring, catchCrop]) await submit({ land_area_id, ...crop })
  await change(code)
  const { _id: land_area_id } = Fields.findOne({ 'land_area.ZKOD': code, valid_to: null, archived: null })!
  await submit({ land_area_id, crop_id: wheat })
  expect(cropOf(land_area_id)).toMatchObject({ crop_id: wheat })
})

test('what is put right on a field leaves alone another crop that its land has by now', async () => {
  const code = 'Dvakrát spojené'
  const [first, second, third] = fieldsOf(code, [6, 4, 5])
  for (const land_area_id of [first, second, third]) await submit({ land_area_id, crop_id: wheat })
  // First 6 + 4 = 10 beside the 5, then 10 + 5 = 15, so the second field's land passes through two
  // joined fields.
  await arrange(code, [['Vedle', 5, third], ['Dvě', 10]], '2026-04-10') // prettier-ignore
  const [all] = await arrange(code, [['Vše', 15]], '2026-04-20')
  // The whole now has rye by a correction of its own. Correcting, removing or putting back the
  // crop of the second field must no longer change what the report says of it.
  await submit({ _id: FieldCrops.findOne({ land_area_id: all, archived: null })!._id, crop_id: rye })
  const { sequence } = await told(code)
  expect(sequence).toMatchObject([[expect.anything(), 15, expect.anything()]])
  const { _id } = cropOf(second!)
  await submit({ _id, crop_id: rye })
  expect((await told(code)).sequence).toEqual(sequence)
  for (const change of [CropPlanApi.remove, CropPlanApi.putBack]) {
    await jana.call(change.name, [_id])
    expect((await told(code)).sequence).toEqual(sequence)
  }
})

test('what is put right on a part of a divided field grew there from the sowing, beside what the rest had', async () => {
  const cut = (code: string) => arrange(code, [['I', 30], ['II', 12]], '2025-11-01') // prettier-ignore
  const [early] = fieldsOf('Dva osevy', [42])
  // The expected state: 30 ha of wheat and 12 of rye side by side on the undivided field, each
  // then falling to the part of its size.
  for (const [crop_id, covered_area] of [
    [wheat, 30],
    [rye, 12],
  ] as const)
    // prettier-ignore
    await submit({ land_area_id: early, crop_id, covered_area, alone: false })
  await cut('Dva osevy')
  const [late] = fieldsOf('Jeden osev', [42])
  await submit({ land_area_id: late, crop_id: wheat })
  const [, part] = await cut('Jeden osev')
  const before = await told('Jeden osev')
  const { _id } = FieldCrops.findOne({ land_area_id: part, archived: null })!
  // Correcting the part of 12 ha must reach back to the undivided field, where 42 ha of wheat
  // become 30 of wheat and 12 of rye. Correcting it back has to join them into one again.
  await putRight(_id, rye)
  expect(await told('Jeden osev')).toEqual(await told('Dva osevy'))
  await putRight(_id, wheat)
  expect(await told('Jeden osev')).toEqual(before)
})

test.each(changes.filter(([what]) => what.includes('neighbour')))(
  'what is put right on the last part grew there from the sowing, once its field %s',
  async (what, sizes, change) => {
    const code = `Poslední díl: ${what}`
    for (const land_area_id of fieldsOf(code, sizes)) await submit({ land_area_id, crop_id: wheat })
    await change(code)
    const { sequence } = await told(code)
    const onBlock = { 'land_area.ZKOD': code, valid_to: null, archived: null }
    // Names sort as strings, so the last one is III where there are three parts and II where there
    // are two.
    const part = Fields.findOne(onBlock, { sort: { name: -1 } })!
    const { _id } = FieldCrops.findOne({ land_area_id: part._id, archived: null })!
    await putRight(_id, rye)
    const corrected = (await told(code)).sequence
    expect(corrected).toContainEqual([rye, part.size, sown.valid_from])
    // The corrected row must take the place of one that was there, not come in addition to it.
    expect(corrected).toHaveLength(sequence.length)
    await putRight(_id, wheat)
    expect((await told(code)).sequence).toEqual(sequence)
  },
)

test.each([
  ['one part', 1],
  ['all parts', 2],
])('a divided field whose sowing was dated right on %s can have had two crops all the same', async (what, dated) => {
  const code = `Datum setí: ${what}`
  const [field] = fieldsOf(code, [42])
  await submit({ land_area_id: field, crop_id: wheat })
  const parts = await arrange(code, [['I', 30], ['II', 12]], '2026-04-10') // prettier-ignore
  const crops = parts.map(land_area_id => FieldCrops.findOne({ land_area_id, archived: null })!)
  // `slice(-1)` takes the part of 12 ha, `slice(-2)` both. The crop stays wheat and only its dates
  // are sent, so this confirms the sowing without changing what grew.
  for (const { _id } of crops.slice(-dated)) await submit({ _id, crop_id: wheat })
  const grown = async () => (await told(code)).sequence.map(([crop, hectares]) => `${crop} ${hectares}`).sort()
  expect(await grown()).toEqual([`${wheat} 12`, `${wheat} 30`])
  await putRight(crops[1]!._id, rye)
  expect(await grown()).toEqual([`${wheat} 30`, `${rye} 12`])
})

test('two crops of a joined field that turn out to be the same are one', async () => {
  const [early, late] = ['Samé žito', 'Žito nadvakrát']
  for (const land_area_id of fieldsOf(early, [6, 4])) await submit({ land_area_id, crop_id: rye })
  await arrange(early, [['Spolu', 10]], '2025-11-01')
  const fields = fieldsOf(late, [6, 4])
  for (const land_area_id of fields) await submit({ land_area_id, crop_id: wheat })
  const [joined] = await arrange(late, [['Spolu', 10]], '2025-11-01')
  await submit({ _id: cropOf(fields[1]!)._id, crop_id: rye })
  // After the first correction the joined field still has a wheat row for the land of the larger
  // field. Once that is rye too, the report must show what it shows for 10 ha sown with rye from
  // the start.
  const { _id } = FieldCrops.findOne({ land_area_id: joined, crop_id: wheat, archived: null })!
  await putRight(_id, rye)
  expect((await told(late)).sequence).toEqual((await told(early)).sequence)
})
