/*
 * Tests how the reports share the hectares and nitrogen of a work among the crops of a field that
 * is sown only in part, sown anew, divided or joined. They call the methods of a running test
 * server and read the answers back as short strings, such as "barley 100" for kilograms to a
 * hectare or "rape 6" for hectares. Crops get in either directly, with their days and hectares
 * typed in, or through a sowing whose questions about crops are answered with yes. The same works
 * are then read from the fertiliser book, the sequence of crops and the form of a single work,
 * which must agree. One farm and its collections serve the whole run, so tests keep apart by the
 * names of their fields.
 */
import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { EagriCrops, EagriFertilizersNitro, EagriPlantsProtections } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import { Activities, ActivitiesApi } from '../../activities/data/activities.ts'
import type { AskedSowing, CropOfSowing } from '../../activities/data/cropsOfSowing.ts'
import type { CropThere } from '../../activities/data/questions.ts'
import { sowingIn } from '../../activities/data/sowingIn.ts'
import { endedCrop } from '../../activities/data/sownCrop.ts'
import { round } from '../../core/data/numbers.ts'
import { FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { areasOnDay } from '../data/areas.ts'
import { CropsReportApi, type CropsReportRow } from '../data/cropSequence.ts'
import { createReportRow, type FertilizerReportRow, mergeReports } from '../data/fertilizerRows.ts'
import type { PlantProtectionRow } from '../data/protections.ts'
import { registersFor } from '../data/registers.ts'
import './index.ts'
import { type Crop, names, testFarm } from './testFarm.ts'

/**
 * Set up once, by a top-level await, before the tests are defined. Nothing is emptied between
 * them: a field name used twice would mix the works of two cases.
 */
const { server, jana, newField, grow, work, feed, fed, arrange } = await testFarm()
afterAll(() => server.close())

/**
 * Writes down a planting and nothing more. The entered crops keep the days and hectares they were
 * typed with, as nobody answers questions about them here; sowAndRecord is for that.
 */
const sow = (areas: Record<string, number>, day: string, ...crops: Crop[]) =>
  work('planting', areas, day, {
    inputs: crops.map(crop => ({ input_type: 'crop', input_id: names[crop], store_item_id: '-1' })),
  })

/**
 * The crops come last as a rest element, so one sowing can bring several kinds of seed.
 */
type Sown = [day: string, hectares: number, ...crops: Crop[]]
/**
 * Without an end the crop goes on growing, and without hectares the entry names no part of the
 * field.
 */
type Entry = [crop: Crop, from: string, to?: string, covered_area?: number]
/**
 * Entered without hectares though mostly sown on fewer than 10, so the reports have to learn from
 * the sowing how much of the field it has.
 */
const barley: Entry = ['barley', '2026-03-15', '2026-08-05']
const wheat: Entry = ['wheat', '2025-10-01', '2026-08-05']
/** With 2 ha between them that stay bare. */
const barleyBeside: Entry = ['barley', '2026-03-25', '2026-12-31', 3]
/**
 * With 5, 3 and 2 ha the size of a work can show what it was on: 5 is the wheat, 3 the barley, 8
 * both of them, and 10 the bare land as well.
 */
const sownBeside: Sown[] = [
  ['2025-10-01', 5, 'wheat'],
  ['2026-03-25', 3, 'barley'],
]

/** Of a field of 10 ha; each of the works has brought 100 kg of nitrogen to a hectare. */
test.each<[what: string, crops: Entry[], sown: Sown[], fertilised: [day: string, hectares: number][], told: string[]]>([
  ['on a part, which was fertilised', [barley], [['2026-03-15', 5, 'barley']], [['2026-04-10', 5]], ['barley 100']],
  [
    'on a part, with all fertilised',
    [barley],
    [['2026-03-15', 5, 'barley']],
    [['2026-04-10', 10]],
    ['barley 100', '100'],
  ],
  [
    'on a part, with all fertilised before in two goes',
    [barley],
    [['2026-03-15', 5, 'barley']],
    [
      ['2026-03-10', 5],
      ['2026-03-11', 5],
    ],
    ['barley 100', '100'],
  ],
  [
    'on a part, with all fertilised in two goes, the second on the same day',
    [barley],
    [['2026-03-15', 5, 'barley']],
    [
      ['2026-03-14', 5],
      ['2026-03-15', 5],
    ],
    ['barley 100', '100'],
  ],
  [
    'on a part, with all fertilised later in two goes',
    [barley],
    [['2026-03-15', 5, 'barley']],
    [
      ['2026-04-10', 5],
      ['2026-04-11', 5],
    ],
    ['barley 100', '100'],
  ],
  [
    'on a part, of which as much was fertilised as lies bare beside it',
    [barley],
    [['2026-03-15', 6, 'barley']],
    [['2026-04-10', 4]],
    ['barley 67'],
  ],
  [
    'on a part, half of which was fertilised',
    [barley],
    [['2026-03-15', 6, 'barley']],
    [['2026-04-10', 3]],
    ['barley 50'],
  ],
  [
    'on a part in spring, entered for the year',
    [['barley', '2026-01-01', '2026-12-31']],
    [['2026-03-25', 5, 'barley']],
    [['2026-04-15', 5]],
    ['barley 100'],
  ],
  [
    'on a part in autumn, entered from the summer on',
    [['wheat', '2025-08-01', '2026-08-05']],
    [['2025-10-20', 5, 'wheat']],
    [['2026-04-15', 5]],
    ['wheat 100'],
  ],
  [
    'on a part, which was fertilised twice in a week',
    [barley],
    [['2026-03-15', 5, 'barley']],
    [
      ['2026-04-10', 5],
      ['2026-04-13', 5],
    ],
    ['barley 200'],
  ],
  ['on all but the headlands', [barley], [['2026-03-15', 9, 'barley']], [['2026-04-10', 5]], ['barley 50']],
  [
    'on one half and then on the other',
    [barley],
    [
      ['2026-03-15', 5, 'barley'],
      ['2026-03-25', 5, 'barley'],
    ],
    [['2026-04-10', 5]],
    ['barley 50'],
  ],
  [
    'on all, and on a part once more',
    [barley],
    [
      ['2026-03-15', 10, 'barley'],
      ['2026-04-05', 3, 'barley'],
    ],
    [['2026-04-10', 5]],
    ['barley 50'],
  ],
  ['on a day that nobody has written down', [barley], [], [['2026-04-10', 5]], ['barley 50']],
  [
    'beside another one that isn’t entered',
    [barley],
    [
      ['2026-03-15', 5, 'barley'],
      ['2026-03-16', 5, 'rape'],
    ],
    [['2026-04-10', 5]],
    ['barley 100'],
  ],
  [
    'once more on a part that had frozen, which is all that is written down',
    [wheat],
    [['2026-03-10', 3, 'wheat']],
    [['2026-04-10', 5]],
    ['wheat 50'],
  ],
  ['after mustard on a part', [wheat], [['2025-08-15', 5, 'mustard']], [['2026-04-10', 5]], ['wheat 50']],
  [
    'on a part, after mustard on all that nobody has entered',
    [['maize', '2026-04-25', '2026-10-20']],
    [
      ['2025-08-20', 10, 'mustard'],
      ['2026-04-25', 5, 'maize'],
    ],
    [['2026-05-20', 5]],
    ['maize 100'],
  ],
  [
    'again a year later, on all',
    [['wheat', '2024-10-01', '2025-08-05'], wheat],
    [
      ['2024-10-01', 5, 'wheat'],
      ['2025-10-01', 10, 'wheat'],
    ],
    [['2026-04-10', 5]],
    ['wheat 50'],
  ],
  [
    'with clover under it on a part',
    [barley, ['clover', '2026-08-06', undefined, 5]],
    [
      ['2026-03-15', 10, 'barley'],
      ['2026-03-16', 5, 'clover'],
    ],
    [['2026-04-10', 5]],
    ['barley 50'],
  ],
  [
    'on a part, and barley on less of the rest, with as much fertilised as the wheat has',
    [wheat, barleyBeside],
    sownBeside,
    [['2026-04-10', 5]],
    ['wheat 100'],
  ],
  [
    'on a part, and barley later on less of the rest, with the wheat fertilised in autumn',
    [wheat, barleyBeside],
    sownBeside,
    [['2025-10-10', 5]],
    ['wheat 100'],
  ],
  [
    'on a part, and barley on less of the rest, with both fertilised together',
    [wheat, barleyBeside],
    sownBeside,
    [['2026-04-10', 8]],
    ['wheat 100', 'barley 100'],
  ],
  [
    'on a part, and barley on less of the rest, with all fertilised',
    [wheat, barleyBeside],
    sownBeside,
    [['2026-04-10', 10]],
    ['wheat 100', 'barley 100', '100'],
  ],
  [
    'on a part, and barley on less of the rest, with all fertilised on two days, each time as much as the wheat has',
    [wheat, barleyBeside],
    sownBeside,
    [
      ['2026-04-10', 5],
      ['2026-04-11', 5],
    ],
    ['wheat 100', 'barley 100', '100'],
  ],
  [
    'on a part, and barley on less of the rest, with the wheat fertilised again after some days',
    [wheat, barleyBeside],
    sownBeside,
    [
      ['2026-04-10', 5],
      ['2026-04-13', 5],
    ],
    ['wheat 200'],
  ],
  [
    'on a part, and barley on less of the rest, with the barley fertilised in two goes',
    [wheat, barleyBeside],
    sownBeside,
    [
      ['2026-04-10', 1],
      ['2026-04-11', 2],
    ],
    ['barley 100'],
  ],
  [
    'on a part, and barley on less of the rest, with the wheat fertilised in two goes, the first on as much as the barley has',
    [wheat, barleyBeside],
    sownBeside,
    [
      ['2026-04-10', 3],
      ['2026-04-11', 2],
    ],
    ['wheat 100'],
  ],
  [
    'on a part, and barley on as much of the rest, with as much fertilised as each of them has',
    [wheat, barleyBeside],
    [
      ['2025-10-01', 3, 'wheat'],
      ['2026-03-25', 3, 'barley'],
    ],
    [['2026-04-10', 3]],
    ['wheat 50', 'barley 50'],
  ],
  [
    'on a part, barley on as much and maize on the rest, with one after the other fertilised',
    [
      ['wheat', '2025-10-01', '2026-08-05', 4],
      ['barley', '2026-03-25', '2026-08-05', 4],
      ['maize', '2026-04-25', '2026-10-20', 2],
    ],
    [],
    [
      ['2026-05-10', 4],
      ['2026-05-11', 4],
      ['2026-05-12', 2],
    ],
    ['wheat 100', 'barley 100', 'maize 100'],
  ],
  [
    'on a part, barley on as much and maize on the rest, with one of them fertilised in two goes',
    [
      ['wheat', '2025-10-01', '2026-08-05', 2],
      ['barley', '2026-03-25', '2026-08-05', 2],
      ['maize', '2026-04-25', '2026-10-20', 6],
    ],
    [],
    [
      ['2026-05-10', 1],
      ['2026-05-11', 1],
    ],
    ['wheat 50', 'barley 50'],
  ],
  [
    'on a part, and barley beside as much bare land, with both fertilised together',
    [wheat, barleyBeside],
    [
      ['2025-10-01', 4, 'wheat'],
      ['2026-03-25', 3, 'barley'],
    ],
    [['2026-04-10', 7]],
    ['wheat 100', 'barley 100'],
  ],
  [
    'on a part, and barley on less of the rest, with as much fertilised as the wheat was entered for',
    [wheat, barleyBeside],
    sownBeside,
    [['2026-04-10', 7]],
    ['wheat 100'],
  ],
  [
    'late on a part, and soya on the rest, with the one fertilised and the other not',
    [
      ['maize', '2026-06-21', '2026-12-31'],
      ['soya', '2026-06-23', '2026-12-31', 3],
    ],
    [
      ['2026-06-21', 7, 'maize'],
      ['2026-06-23', 3, 'soya'],
    ],
    [['2026-07-10', 7]],
    ['maize 100'],
  ],
  [
    'on all, and barley in spring where it had frozen, with all fertilised before that',
    [
      ['rape', '2025-08-22', '2026-07-25'],
      ['barley', '2026-03-28', '2026-08-05', 4],
    ],
    [
      ['2025-08-22', 10, 'rape'],
      ['2026-03-28', 4, 'barley'],
    ],
    [['2026-02-25', 10]],
    ['rape 100'],
  ],
  [
    'where rape had frozen, which was fertilised for it before',
    [
      ['rape', '2025-08-22', '2026-07-25'],
      ['barley', '2026-03-28', '2026-08-05', 4],
    ],
    [
      ['2025-08-22', 10, 'rape'],
      ['2026-03-28', 4, 'barley'],
    ],
    [['2026-03-27', 4]],
    ['barley 100'],
  ],
  [
    'where clover was ploughed, which was fertilised for it before',
    [
      ['clover', '2024-03-20'],
      ['maize', '2026-04-25', '2026-10-20', 4],
    ],
    [['2026-04-25', 4, 'maize']],
    [['2026-04-24', 4]],
    ['maize 100'],
  ],
  [
    'where clover was ploughed, with the clover beside it fertilised that week',
    [
      ['clover', '2024-03-20'],
      ['maize', '2026-04-25', '2026-10-20', 4],
    ],
    [['2026-04-25', 4, 'maize']],
    [['2026-04-22', 6]],
    ['clover 60'],
  ],
  [
    'beside beet, after beet on all, with both parts fertilised in autumn',
    [
      ['beet', '2025-03-28', '2025-10-21'],
      ['beet', '2026-03-26', '2026-10-10', 4],
      ['barley', '2026-03-28', '2026-07-30', 6],
    ],
    [
      ['2025-03-28', 10, 'beet'],
      ['2026-03-26', 4, 'beet'],
      ['2026-03-28', 6, 'barley'],
    ],
    [['2025-11-06', 6]],
    ['barley 100'],
  ],
  [
    'beside wheat whose sowing overlapped, with all fertilised in autumn',
    [
      ['wheat', '2025-10-04', '2026-08-05', 7],
      ['barley', '2026-03-28', '2026-08-10', 3],
    ],
    [
      ['2025-10-04', 7.6, 'wheat'],
      ['2026-03-28', 3, 'barley'],
    ],
    [['2025-10-25', 10]],
    ['wheat 100', 'barley 100'],
  ],
  [
    'long ago, and sown into on a part',
    [['grass', '2020-04-01']],
    [['2026-03-15', 5, 'grass']],
    [['2026-04-10', 5]],
    ['grass 50'],
  ],
])('a hectare has what was spread there where a crop was sown %s', async (what, crops, sown, fertilised, told) => {
  // The title of the case serves as the name of the field, which keeps the cases apart on the
  // shared farm.
  const field = newField(what)
  for (const [crop, from, to, covered_area] of crops) grow(field, crop, from, to, { covered_area })
  // Sown hectares count in place of the entered ones where they are clearly fewer. With 5 of 10 ha
  // sown, 5 ha of spreading give 500 kg / 5 ha = 100. With 9 sown the crop is taken to have the
  // whole field, and the same work gives 500 / 10 = 50.
  for (const [day, hectares, ...seeds] of sown) sow({ [field]: hectares }, day, ...seeds)
  // The ids are kept, as the form is asked about each of these works at the end.
  const works = fertilised.map(([day, hectares]) => feed({ [field]: hectares }, day, 100))
  // The order counts here. A number without a crop is what the bare land got. A work of 4 ha on 6
  // sown ones brings 400 kg / 6 ha, which rounds to "barley 67".
  expect(await fed([field])).toEqual(told)
  // The page of a single field has a method of its own, so it is checked against the same
  // expectation as the book.
  const ofField = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldFertilizersReport', { fieldId: field })
  // Rows of crops that got no work are left out, since the table tells only of what was spread.
  const onPage = ofField.filter(row => row.activities.length)
  // This page has no row for bare land, so an entry that begins with a digit, like "100", is
  // dropped. The filter makes a new array: sorting that leaves the order of told alone, whose
  // first entry is still needed for the form.
  const ofCrops = told.filter(row => /^\D/.test(row))
  expect(onPage.map(row => `${row.crop} ${Math.round(row.averageN!)}`).sort()).toEqual(ofCrops.sort())
  // of two crops the form tells the one that has more of the work
  for (const each of works) expect(await inForm(each)).toEqual(told.slice(0, 1))
})

/**
 * Names under which sowAndRecord puts the crops into the register. The reports answer with these,
 * and the tests turn them back into the short keys, so no two keys may share a name.
 */
const SOWN = {
  rape: 'Řepka ozimá',
  wheat: 'Pšenice ozimá',
  barley: 'Ječmen jarní',
  clover: 'Jetel luční',
  maize: 'Kukuřice',
  beet: 'Cukrovka',
} as const
/**
 * Soya, grass and mustard have no name above, so the compiler keeps them out of sowAndRecord.
 */
type OfRegister = keyof typeof SOWN
/** As whoever says yes to all that he is asked about the crops of a sowing. */
async function recordCrops(field: string, asked: AskedSowing) {
  // One method both creates and updates; whether the object carries an _id decides which of them
  // it is.
  const submit = (crop: object) => jana.call(FieldCropsApi.createOrUpdateFieldsCrop.name, crop)
  // The question can be about a new sowing (after), one that is taken back (before) or one that
  // was changed (both). The answers are carried out one by one, each awaited before the next.
  for (const change of await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, asked)) {
    const { crop, days, sown, hectares: covered_area, ended, ended_before } = change
    // A change without days means that the crop has no time left on the field, so its entry is
    // removed. Such a change has to come with an existing crop.
    if (!days) await jana.call(FieldCropsApi.removeFieldsCrop.name, { _id: crop!._id })
    // What makes way is ended first, so that it is already closed when the crop of the sowing is
    // saved below.
    for (const end of change.ends) await submit(endedCrop(end))
    // An entry that exists is changed in place. Otherwise a new one is made on the field that was
    // passed in, even if that has been divided since.
    const which = crop ? { _id: crop._id } : { land_area_id: field, crop_id: sown }
    if (days) await submit({ ...which, ...days, covered_area, ended, ended_before, alone: true })
  }
}
/** Sows a part of a field or all of it, and says yes to what he is asked about its crop. */
async function sowAndRecord(field: string, [day, hectares, crop]: [string, number, OfRegister]): Promise<string> {
  const [id, name] = [names[crop], SOWN[crop]]
  // The register is shared by the tests, and a second insert under the same _id would fail.
  if (!EagriCrops.findOne(id)) EagriCrops.insert({ _id: id, 'lpi:ID': id, 'lpi:NAZEV': name })
  const inputs = [{ input_type: 'crop', input_id: id, input_name: name, store_item_id: '-1' }]
  // Unlike sow, this marks the work as done and gives the seed its name from the register.
  const sowing = work('planting', { [field]: hectares }, day, { done: true, inputs })
  // The sowing is read back from the collection, so the question is about what was really stored.
  // The id is returned for tests that later change the sowing or take it back.
  await recordCrops(field, { after: sowingIn(Activities.findOne(sowing)!) })
  return sowing
}

/**
 * Derived from the parameter, so the tables below follow if the shape of a sowing changes.
 */
type SownCrop = Parameters<typeof sowAndRecord>[1]
/**
 * The barley takes 4 of the 10 ha, which leaves 6 to the rape. A work of 10, 6 or 4 ha therefore
 * points to all the land, the rape that stays or the barley.
 */
const RAPE: SownCrop[] = [
  ['2025-08-22', 10, 'rape'],
  ['2026-03-28', 4, 'barley'],
]
/**
 * The same split in a crop of several years: the clover is sown two years before the maize takes 4
 * ha of it.
 */
const CLOVER: SownCrop[] = [
  ['2024-03-20', 10, 'clover'],
  ['2026-04-25', 4, 'maize'],
]
// Compare "clover 60" in the table above: there the clover stays entered on all 10 ha, so 6 ha of
// spreading give 600 / 10. Here saying yes to the questions leaves it 6 ha, and the same work
// gives 600 / 6 = 100.
test.each<[what: string, sown: SownCrop[], fertilised: [day: string, hectares: number], told: string[]]>([
  ['rape froze, with all fertilised before', RAPE, ['2026-02-25', 10], ['rape 100', 'rape 100']],
  ['rape froze, with that part fertilised for the barley', RAPE, ['2026-03-27', 4], ['barley 100']],
  ['rape froze, with the rest fertilised later', RAPE, ['2026-04-10', 6], ['rape 100']],
  ['clover was ploughed, with that part fertilised for the maize', CLOVER, ['2026-04-24', 4], ['maize 100']],
  ['clover was ploughed, with the rest fertilised that week', CLOVER, ['2026-04-22', 6], ['clover 100']],
])('each hectare stands in the books with all that it had where on a part %s', async (what, sown, fertilised, told) => {
  const field = newField(what)
  // One after the other, because the questions about the second sowing depend on the crop that the
  // first one left.
  for (const each of sown) await sowAndRecord(field, each)
  const [day, hectares] = fertilised
  // Within this test the name stands for the id of the spreading and hides the function work of
  // the farm.
  const work = feed({ [field]: hectares }, day, 100)
  // Takes the text up to the space before the number, so names of two words work: "Řepka ozimá
  // 100" becomes "rape 100". A bare "100" doesn't match and stays as it is, and a name missing
  // from SOWN throws.
  const named = (crop: string) =>
    crop.replace(/^\D+(?= \d)/, name => Object.entries(SOWN).find(([, each]) => each === name)![0])
  expect((await fed([field])).map(named)).toEqual(told)
  // The form speaks of one crop, so where the rape has two rows in the book it is compared with
  // the first.
  expect((await inForm(work)).map(named)).toEqual(told.slice(0, 1))
  const year = { from: new Date('2026-01-01T00:00'), to: new Date('2026-12-31T23:59'), fieldIds: [field] }
  // The 4 ha of rape that froze keep a row beside the 6 that went on, whereas the ploughed 4 ha of
  // clover have none in the sequence of 2026.
  const sequence = await jana.call<CropsReportRow[]>(CropsReportApi.report.name, year)
  expect(sequence.map(row => named(`${row.crop} ${row.coveredAreaHa}`))).toEqual(
    sown === RAPE ? ['rape 6', 'rape 4', 'barley 4'] : ['clover 6', 'maize 4'],
  )
})

/** Each row of the book and of the sequence of crops on all that a field has become, "rape 6", and what stands on its parts. */
async function told(code: string) {
  // Finds the former field together with its parts, as they share the code. Sorting by size puts
  // the larger part first, which gives onParts a fixed order: "rape" on 6 ha comes before "barley"
  // on 4.
  const fields = Fields.find({ 'land_area.ZKOD': code }, { sort: { size: -1 } }).fetch()
  const fieldIds = fields.map(({ _id }) => _id)
  const year = { from: new Date('2026-01-01T00:00'), to: new Date('2026-12-31T23:59'), fieldIds }
  const sequence = await jana.call<CropsReportRow[]>(CropsReportApi.report.name, year)
  const asked = { season: 2026, fieldIds }
  // The book is told by works and not by rows: a crop with two works appears twice, and one
  // without any is missing.
  const book = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  // A row without a crop, or with a name that isn't in SOWN, comes out as "undefined 4", so it
  // shows up in the comparison instead of throwing.
  const nameOf = (crop = '') => Object.entries(SOWN).find(([, name]) => name === crop)?.[0]
  // Two decimals hide the noise of divided hectares but keep areas like 4.17 apart from 4.
  const row = (crop: string | undefined, hectares = 0) => `${nameOf(crop)} ${round(hectares, 2)}`
  return {
    sequence: sequence.map(({ crop, coveredAreaHa }) => row(crop, coveredAreaHa)).sort(),
    book: book.flatMap(({ crop, activities }) => activities.map(each => row(crop, each.coveredAreaHa))).sort(),
    onParts: fields
      .filter(({ valid_to }) => !valid_to)
      .flatMap(({ _id }) => FieldCrops.find({ land_area_id: _id, archived: null }).map(each => nameOf(each.crop_name))),
  }
}
/**
 * The larger part comes first. Callers rely on that order: the first id is the field of 6 ha, the
 * second that of 4.
 */
const divide = (code: string, day: string) => arrange(code, [['I', 6], ['II', 4]], day) // prettier-ignore

test('barley where rape froze is the same on a divided field, whether it was written down before that or after', async () => {
  // The first field is divided after the barley was written down, the second before. Both days of
  // the works stay the same, so the reports should too.
  const [early, late] = ['Včas', 'Pozdě']
  for (const code of [early, late]) {
    const field = newField(code)
    await sowAndRecord(field, RAPE[0]!)
    feed({ [field]: 10 }, '2026-02-25', 100)
    if (code === late) await divide(code, '2026-08-15')
    // On the late field this is taken after the division and before the barley, which makes it the
    // state that taking the sowing back must restore.
    const whole = await told(code)
    // The sowing is put on the former field in both cases, since that was the field in March, even
    // if its parts already exist.
    const sowing = await sowAndRecord(field, RAPE[1]!)
    if (code === early) await divide(code, '2026-08-15')
    const sequence = ['barley 4', 'rape 4', 'rape 6']
    expect(await told(code)).toEqual({ sequence, book: ['rape 4', 'rape 6'], onParts: ['rape', 'barley'] })
    // Read while the sowing still stands, because the questions about taking it back are asked
    // with what it was.
    const before = sowingIn(Activities.findOne(sowing)!)
    Activities.update(sowing, { $set: { archived: new Date() } })
    // With nothing after, this is the question about a sowing that is gone: the barley goes and
    // the rape gets its hectares back.
    await recordCrops(field, { before })
    // The early field was still whole when the snapshot was taken and has been divided since, so
    // the two can't be compared there.
    if (code === late) expect(await told(code)).toEqual(whole)
  }
})

/**
 * Stands on all 10 ha until May, when 4 of them go to the maize.
 */
const BARLEY: SownCrop = ['2025-10-01', 10, 'barley']
/** Of 10 ha 4 are sown anew, and get a field of their own. Works are on the other 6, on the 4, or on all. */
test.each<
  [what: string, first: SownCrop, next: SownCrop, divided: string, [day: string, ...on: number[]], book: string[]]
>([
  [
    'manure on land that is divided and sown three days later',
    BARLEY,
    ['2026-05-15', 4, 'maize'],
    '2026-05-15',
    ['2026-05-12', 4],
    ['maize 4'],
  ],
  [
    'manure on land that is divided only after the sowing',
    BARLEY,
    ['2026-05-15', 4, 'maize'],
    '2026-05-28',
    ['2026-05-04', 4],
    ['maize 4'],
  ],
  [
    'what is spread between the sowing and the division',
    BARLEY,
    ['2026-05-15', 4, 'maize'],
    '2026-05-28',
    ['2026-05-20', 4],
    ['maize 4'],
  ],
  [
    'the dressing of all the rape, a part of which makes way',
    RAPE[0]!,
    ['2026-03-12', 4, 'barley'],
    '2026-03-12',
    ['2026-03-02', 6, 4],
    ['rape 4', 'rape 6'],
  ],
  [
    'the dressing of the rape that grows on',
    RAPE[0]!,
    ['2026-03-12', 4, 'barley'],
    '2026-03-12',
    ['2026-03-02', 6],
    ['rape 6'],
  ],
])('%s has its crop in whatever order that is written down', async (what, first, next, divided, [day, ...on], book) => {
  // All six orders of fertilising, sowing and dividing. The first crop is there beforehand in each
  // of them.
  for (const order of ['fsd', 'fds', 'sfd', 'sdf', 'dfs', 'dsf']) {
    const code = `${what} ${order}`
    const field = newField(code)
    await sowAndRecord(field, first)
    // Empty as long as the field is whole, which is how the steps below know what to put their
    // work on.
    let parts: string[] = []
    // For [6, 4] this gives one area of 10 ha on the whole field, or 6 and 4 on the two parts once
    // there are any. After an early division, works can thus be on parts that are younger than the
    // work itself.
    const landOf = (hectares: number[]) =>
      parts.length
        ? Object.fromEntries(hectares.map(each => [parts[each === 6 ? 0 : 1]!, each]))
        : { [field]: hectares.reduce((sum, each) => sum + each) }
    for (const step of order) {
      if (step === 'f') feed(landOf(on), day, 50)
      // The next crop goes on the smaller part if that has been made, or else on 4 ha of the whole
      // field.
      if (step === 's') await sowAndRecord(parts[1] ?? field, next)
      if (step === 'd') parts = await divide(code, divided)
    }
    // The order is compared along with the book so that a failure shows which of the six it was.
    expect([order, (await told(code)).book]).toEqual([order, book])
  }
})

test.each([
  ['beside rape', 6],
  ['where rape froze', 10],
])('barley %s that is written down on its part after the next harvest has its sowing and works', async (what, rape) => {
  // With 6 ha of rape the barley had free land beside it, with 10 it stands where rape froze. The
  // part itself is drawn months after all the works that are put on it.
  const code = `Až v listopadu ${what}`
  const field = newField(code)
  await sowAndRecord(field, ['2025-08-22', rape, 'rape'])
  const [, part] = await divide(code, '2026-11-10')
  // Dated in March on a part that exists from November on, so the reports can't go by the days of
  // the field alone.
  const sowing = await sowAndRecord(part!, RAPE[1]!)
  feed({ [part!]: 4 }, '2026-04-20', 100)
  const inputs = [{ input_type: 'protection', input_id: 'mcpa', dose: 1, dose_unit: 'l/ha', store_item_id: '-1' }]
  work('spraying', { [part!]: 4 }, '2026-04-25', { inputs })
  // Nothing may fall to the rape, even in the case where that had been sown on these 4 ha too.
  expect((await told(code)).book).toEqual(['barley 4'])
  const asked = { season: 2026, fieldIds: [field, part] }
  const sprayed = await jana.call<PlantProtectionRow[]>('Orvana_Reports_GetPlantsProtectionReport', asked)
  // One crop for each sprayed work: a second element would mean that the spraying was counted for
  // the rape as well.
  expect(sprayed.flatMap(row => row.activities.map(() => row.crop))).toEqual([SOWN.barley])
  const year = { from: new Date('2026-01-01T00:00'), to: new Date('2026-12-31T23:59'), fieldIds: [part!] }
  const sequence = await jana.call<CropsReportRow[]>(CropsReportApi.report.name, year)
  // The row must lead to the sowing by its id; a row for the barley without that link would fail.
  expect(sequence.find(row => row.crop === SOWN.barley)?.planting_activity_id).toBe(sowing)
})

test('barley where rape froze has the part that was drawn for it, though by hand', async () => {
  const code = 'Od oka'
  const field = newField(code)
  for (const each of RAPE) await sowAndRecord(field, each)
  // Drawn by eye, the parts add up to 10.01 ha, and the second has 4.17 where 4 were sown.
  const drawn: [string, number][] = [
    ['I', 5.84],
    ['II', 4.17],
  ]
  await arrange(code, drawn, '2026-04-07')
  const { sequence, onParts } = await told(code)
  // The barley takes the full 4.17 ha of its part and the rape that goes on has its 5.84. The rape
  // that froze keeps the 4 ha it was recorded with, and no rape is left standing on the second
  // part.
  expect([sequence, onParts]).toEqual([
    ['barley 4.17', 'rape 4', 'rape 5.84'],
    ['rape', 'barley'],
  ])
})

test.each([
  ['a part', 4, ['barley 4', 'rape 4', 'rape 6'], ['rape 4', 'rape 6']],
  ['all', 10, ['barley 10', 'rape 10'], ['rape 10']],
])(
  'barley on %s of a field where the rape of a group froze stands in the books once',
  async (_, hectares, ...expected) => {
    const codes = [`${hectares} ha ječmene`, `vedle ${hectares} ha ječmene`]
    const fields = codes.map(code => newField(code))
    const land_areas = fields.map(land_area_id => ({ land_area_id, covered_area: 10 }))
    // Inserted straight into the collection and not through a method, so the user has to be
    // supplied around it. The 20 ha are the two fields of 10 together.
    const group = asUser(jana.userId, () => FieldsGroups.insert({ name: codes[0]!, land_areas, covered_area: 20 }))
    // Clearing land_area_id makes the entry one of the group instead of the first field. The name
    // is the one from the register, which told needs to translate it back.
    const ofGroup = { land_area_id: undefined, land_areas_group_id: group, crop_name: SOWN.rape }
    grow(fields[0]!, 'rape', '2025-08-22', '2026-08-31', ofGroup)
    feed(Object.fromEntries(fields.map(id => [id, 10])), '2026-02-25', 100)
    // Taken before the barley is sown; only the state of the neighbouring field is used again.
    const [, other] = await Promise.all(codes.map(told))
    await sowAndRecord(fields[0]!, ['2026-03-28', hectares, 'barley'])
    const { sequence, book } = await told(codes[0]!)
    expect([sequence, book]).toEqual(expected)
    // The neighbour keeps its hectares in both reports. What changes is that the rape, which stood
    // under the group, is now an entry of the field itself.
    expect(await told(codes[1]!)).toEqual({ ...other, onParts: ['rape'] })
  },
)

const [rapeOn5, wheatOn5]: SownCrop[] = [
  ['2025-08-22', 5, 'rape'],
  ['2025-10-01', 5, 'wheat'],
]
/**
 * Leaves 4 ha free, so a work of 4 can be for what is sown there later, and one of 6 for the rape.
 */
const rapeOn6: SownCrop = ['2025-08-22', 6, 'rape']
/** Of a field of 10 ha; what made way may have a row of its own in the book. */
test.each<[what: string, sown: SownCrop[], fertilised: [day: string, hectares: number], book: string[]]>([
  ['maize is sown beside it', [rapeOn5!, ['2026-04-25', 5, 'maize']], ['2025-10-20', 5], ['rape 5']],
  [
    'a hectare freezes, and maize is sown beside it',
    [rapeOn5!, ['2026-03-26', 1, 'barley'], ['2026-04-25', 5, 'maize']],
    ['2025-10-20', 5],
    ['rape 5'],
  ],
  [
    'some freezes, with all the field fertilised',
    [rapeOn5!, ['2026-03-26', 1, 'barley'], ['2026-04-25', 5, 'maize']],
    ['2025-10-20', 10],
    ['maize 5', 'rape 5'],
  ],
  [
    'some freezes, with only the rest fertilised',
    [rapeOn6, ['2026-03-26', 2, 'barley'], ['2026-04-25', 4, 'beet']],
    ['2026-02-20', 4],
    ['rape 4'],
  ],
  [
    'some freezes, after the next crop was sown beside it',
    [rapeOn6, ['2026-03-20', 4, 'barley'], ['2026-04-24', 2, 'maize']],
    ['2026-02-25', 6],
    ['rape 6'],
  ],
  [
    'most of it freezes',
    [
      ['2025-08-22', 3, 'rape'],
      ['2026-03-26', 2, 'barley'],
      ['2026-04-01', 7, 'beet'],
    ],
    ['2025-10-20', 3],
    ['rape 3'],
  ],
  [
    'maize takes some of it in June, beside wheat',
    [rapeOn6, ['2025-10-01', 4, 'wheat'], ['2026-06-05', 3, 'maize']],
    ['2026-01-26', 6],
    ['rape 6'],
  ],
  [
    'maize takes some of it in June, beside as much wheat',
    [rapeOn5!, wheatOn5!, ['2026-06-05', 3, 'maize']],
    ['2026-01-26', 5],
    // nobody knows which of them it was
    ['rape 2.5', 'wheat 2.5'],
  ],
  ['maize of May takes some of it', [wheatOn5!, ['2026-05-20', 6, 'maize']], ['2025-10-20', 5], ['wheat 5']],
  ['maize of May takes some of it later', [wheatOn5!, ['2026-05-20', 6, 'maize']], ['2026-03-01', 3], ['wheat 3']],
  ['maize of June takes some of it', [wheatOn5!, ['2026-06-20', 6, 'maize']], ['2025-10-20', 5], ['wheat 5']],
  ['the land beside it is made ready', [rapeOn6, ['2026-04-25', 4, 'maize']], ['2026-04-20', 4], ['maize 4']],
])(
  'a work is for the crop that had those hectares on its day, though %s',
  async (what, sown, [day, hectares], book) => {
    const code = `Tehdy, ${what}, ${hectares}`
    const field = newField(code)
    // In the order of the table, as each sowing is asked about against the crops that are there by
    // then.
    for (const each of sown) await sowAndRecord(field, each)
    // Written down last, though often dated before some of the sowings, so its crop has to be
    // found by looking back to its day.
    feed({ [field]: hectares }, day, 60)
    // Adds up the rows of one crop, so it doesn't matter how it was split: "rape 1" and "rape 4"
    // count as "rape 5". The rows come sorted, which is why the expected crops stand in
    // alphabetical order.
    const hectaresOf = new Map<string, number>()
    for (const row of (await told(code)).book) {
      const [crop, on] = row.split(' ') as [string, string]
      hectaresOf.set(crop, (hectaresOf.get(crop) ?? 0) + Number(on))
    }
    expect([...hectaresOf].map(([crop, on]) => `${crop} ${round(on, 2)}`)).toEqual(book)
  },
)

test('wheat on a part has no more than what maize of May leaves of the field, also once that is divided', async () => {
  const code = 'Kukuřice v květnu'
  const field = newField(code)
  await sowAndRecord(field, ['2025-10-01', 6, 'wheat'])
  // Together 12 ha on a field of 10. The maize keeps its 6 and the wheat is left with 10 - 6 = 4.
  await sowAndRecord(field, ['2026-05-20', 6, 'maize'])
  expect((await told(code)).sequence).toEqual(['maize 6', 'wheat 4'])
  await divide(code, '2026-11-15')
  // The parts have 6 and 4 ha as well, so dividing must not take the overlap off the wheat a
  // second time.
  expect((await told(code)).sequence).toEqual(['maize 6', 'wheat 4'])
})

test('what rape got before its field was divided was on all that it had there, though some froze later', async () => {
  const code = 'Rozdělená řepka'
  const field = newField(code)
  await sowAndRecord(field, RAPE[0]!)
  feed({ [field]: 10 }, '2025-10-25', 100)
  // The spreading was a week earlier, on the field while it was whole.
  const [larger] = await divide(code, '2025-11-01')
  await sowAndRecord(larger!, ['2026-03-28', 2, 'barley'])
  // The 10 fertilised hectares are still all there: 4 on the smaller part, and on the larger one 2
  // that froze later and 4 that grew on.
  expect((await told(code)).book).toEqual(['rape 2', 'rape 4', 'rape 4'])
})

test('nor does it matter that less barley was sown on the other part than was written down first', async () => {
  const code = 'Méně ječmene'
  const field = newField(code)
  await sowAndRecord(field, RAPE[0]!)
  feed({ [field]: 10 }, '2026-02-25', 100)
  const sowing = await sowAndRecord(field, RAPE[1]!)
  const parts = await divide(code, '2026-08-15')
  // Earlier than the sowing of the barley, so the parts now exist on its day although it was
  // written down on the former field.
  const since = new Date('2026-03-01T00:00')
  // Ends one millisecond before the parts begin, so no moment belongs to both. It is also saved
  // first.
  const ended = { _id: field, valid_from: new Date('2015-01-01T00:00'), valid_to: new Date(Number(since) - 1) }
  for (const validity of [ended, ...parts.map(_id => ({ _id, valid_from: since }))])
    await jana.call('Orvana_Fields_UpdateFieldValidity', validity)
  // Kept before the hectares are changed below, because the questions need the sowing both as it
  // was and as it is.
  const before = sowingIn(Activities.findOne(sowing)!)
  Activities.update(sowing, { $set: { land_areas: [{ land_area_id: field, covered_area: 3.5 }] } })
  await recordCrops(field, { _id: sowing, before, after: sowingIn(Activities.findOne(sowing)!) })
  // The spreading of February stays on the 4 and 6 ha of the parts. The half hectare taken off the
  // barley must not turn it into 3.5 and 6.5.
  expect((await told(code)).book).toEqual(['rape 4', 'rape 6'])
})

test.each([
  ['half of it', 5],
  ['a part of the maize', 3],
  ['more than the maize has, so some of it was used where it may not be', 8],
])('maize herbicide on a field of wheat and maize was on the maize: %s', async (what, hectares) => {
  // Entered only if an earlier test hasn't done so, which lets these cases run on their own too.
  for (const [name, code] of Object.entries({ wheat: names.wheat, maize: names.maize }))
    if (!EagriCrops.findOne(code)) EagriCrops.insert({ _id: code, 'lpi:ID': code, 'lpi:NAZEV': name })
  // The product is registered for maize and no other crop, which is what lets the report choose
  // between two crops of the same size.
  const PLODINY = { TYP: 'PL' as const, KOD: names.maize }
  if (!EagriPlantsProtections.findOne('nico'))
    EagriPlantsProtections.insert({ _id: 'nico', OJP: 'Nikosulfuron', ROZHODNUTI: [{ POUZITI: [{ PLODINY }] }] })
  const field = newField(what)
  grow(field, 'wheat', '2025-10-01', '2026-08-05', { covered_area: 5 })
  grow(field, 'maize', '2026-04-25', '2026-10-20', { covered_area: 5 })
  const inputs = [{ input_type: 'protection', input_id: 'nico', dose: 1, dose_unit: 'l/ha', store_item_id: '-1' }]
  work('spraying', { [field]: hectares }, '2026-05-20', { inputs })
  const asked = { season: 2026, fieldIds: [field] }
  const rows = await jana.call<PlantProtectionRow[]>('Orvana_Reports_GetPlantsProtectionReport', asked)
  const told = rows.flatMap(row => row.activities.map(each => `${row.crop} ${each.coveredAreaHa}`))
  // Up to 5 ha fit on the maize, so it gets them all. Of 8 ha 3 would be left over, and then the
  // two crops share the work by their size, 8 × 5 / 10 = 4 each.
  expect(told.sort()).toEqual(hectares > 5 ? ['maize 4', 'wheat 4'] : [`maize ${hectares}`])
  const [fromDate, land_areas] = [new Date('2026-05-20T08:00'), [{ land_area_id: field, covered_area: hectares }]]
  // What someone would have typed into the form, with the product given, so that it can be asked
  // for the crop before the work is saved.
  const typed = { activity_type: 'spraying', fromDate, toDate: fromDate, land_areas, products: ['nico'] }
  const form = await jana.call<Record<string, CropThere>>(ActivitiesApi.getCropsOfFields.name, {
    fieldIds: [field],
    ...typed,
  })
  // The form must come to the same choice as the report: maize alone, or both crops when the work
  // is too large for it.
  expect([form[field]!.crop_name, ...(form[field]!.others ?? [])]).toEqual(
    hectares > 5 ? ['wheat', 'maize'] : ['maize'],
  )
})

/** What the form of a work tells of its field: what the crop has got without it, and what it brings. */
async function inForm(id: string): Promise<string[]> {
  // Takes the first field of the work, so it suits works on a single field.
  const activity = Activities.findOne(id)!
  const [{ land_area_id: fieldId, covered_area }] = activity.land_areas as [
    { land_area_id: string; covered_area: number },
  ]
  const isSowing = activity.activity_type === 'planting'
  const inputs = activity.inputs!.map(({ input_type, input_id }) => ({ input_type, input_id }))
  // The work itself is left out of the balance, since it is added again below and would count
  // twice. A sowing is announced as such; any other work is described by its type and inputs.
  const asked = {
    omitActivityId: id,
    day: activity.from_date,
    fields: [{ fieldId, covered_area }],
    ...(isSowing ? { isSowing } : { spreading: { activity_type: activity.activity_type, inputs } }),
  }
  const [balance] = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetCropsFertilizersReport', asked)
  // Worked out here from the stored work with the same functions that build the rows of the
  // report, on behalf of the user.
  const own = asUser(jana.userId, () => {
    const [field, crop] = [Fields.findOne(fieldId)!, FieldCrops.findOne(balance!.field_crop_id!)]
    // What the balance says of the work comes last in the spread, so it replaces a share of 1 if
    // it brings one.
    const works = [{ activity, land: field, part: 1, ...balance!.ofWork }]
    const registers = registersFor([activity], () => EagriFertilizersNitro.find({}).frozen())
    return createReportRow({ field, crop, isSowing }, works, areasOnDay([field]), registers)
  })
  // Two spreadings of 100 kg on the same 5 ha give 100 without the work and 100 from it, so the
  // form tells 200, as the book does.
  const { crop, averageN } = mergeReports(balance, own)!
  return [`${crop} ${Math.round(averageN!)}`]
}

test('who sows a field with fertiliser, one half after the other, is told each time what a sown hectare gets', async () => {
  const field = newField('Pod patu')
  grow(field, 'maize', '2026-04-25', '2026-10-20')
  const sowings: string[] = []
  for (const day of ['2026-04-25', '2026-04-26']) {
    const id = feed({ [field]: 5 }, day, 100)
    const seed = { input_type: 'crop', input_id: names.maize, store_item_id: '-1' }
    const { inputs = [] } = Activities.findOne(id)!
    // Turns the spreading into a sowing that also brings the fertiliser, by changing its type and
    // adding the seed to its inputs.
    Activities.update(id, { $set: { activity_type: 'planting', inputs: [...inputs, seed] } })
    sowings.push(id)
    // 500 kg on 5 sown hectares after the first day, 1000 kg on 10 after the second: 100 either
    // way, although the crop was entered on the whole field from the start.
    expect(await fed([field])).toEqual(['maize 100'])
    // Earlier sowings are asked about again, as the second half must not change what the form of
    // the first one tells.
    for (const each of sowings) expect(await inForm(each)).toEqual(['maize 100'])
  }
})

const halves: [string, number][] = [
  ['I', 5],
  ['II', 5],
]
test('what a crop on a part of a field got stays when that is divided, also once one part is told to be bare', async () => {
  // The same name is passed to arrange below, which finds the field by it.
  const field = newField('Půle')
  grow(field, 'barley', '2026-03-15', '2026-08-05')
  sow({ [field]: 5 }, '2026-03-15', 'barley')
  feed({ [field]: 5 }, '2026-04-10', 100)
  const parts = await arrange('Půle', halves, '2026-05-01')
  // Nothing tells which half was sown, so both parts carry the crop and the full 100 kg a hectare
  // instead of an average of 50.
  expect(await fed(parts)).toEqual(['barley 100', 'barley 100'])
  // The entry that still stands on the second part; archived ones are passed over.
  const bare = FieldCrops.findOne({ land_area_id: parts[1]!, archived: null })!._id
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id: bare })
  // The former field is asked for along with its parts and must not add a second row for the same
  // barley.
  expect(await fed([field, ...parts])).toEqual(['barley 100'])
})

test.each<
  [
    what: string,
    sizes: number[],
    before: (field: string) => void,
    became: number[],
    late: [string, number, number],
    told: string,
  ]
>([
  [
    'a part that was sown, and is a field of its own since, has on average what was spread on half of it',
    [10],
    field => sow({ [field]: 6 }, '2026-03-15', 'barley'),
    [6, 4],
    ['2026-04-20', 3, 100],
    'barley 50',
  ],
  [
    'work that is written down late on a joined field adds to what its crop has there',
    [6, 4],
    field => feed({ [field]: 6 }, '2026-03-17', 50),
    [10],
    ['2026-03-20', 10, 30],
    'barley 60',
  ],
])('%s, in the form too', async (what, sizes, before, became, [day, hectares, nitrogen], told) => {
  // The former fields share the third argument, the code by which arrange finds what to divide or
  // join.
  const former = sizes.map(size => newField(`${size} ha`, size, what))
  for (const field of former) grow(field, 'barley', '2026-03-15', '2026-08-05')
  // The earlier work is on the first of them alone, which has 6 ha in the case of the joined
  // field.
  before(former[0]!)
  const [field] = await arrange(
    what,
    became.map(size => [`díl ${size} ha`, size]),
    '2026-04-01',
  )
  const work = feed({ [field!]: hectares }, day, nitrogen)
  // On the part, 3 ha × 100 kg / 6 ha = 50. On the joined field, 6 × 50 from before and 10 × 30
  // written down late make 600 kg / 10 ha = 60.
  expect(await fed([field!])).toEqual([told])
  expect(await inForm(work)).toEqual([told])
})

// A mistyped size that is corrected. At 10 ha the clover would fill the field exactly, at 5 it
// would be larger than the field, and at 40 there is more room than before.
test.each([10, 5, 40])('a crop on 10 of 20 ha has these also once the field was taken for %d ha', async size => {
  const name = `Překlep ${size}`
  await jana.call('Orvana_Fields_CreateField', { name, size: 20, valid_from: new Date(2015, 0, 1) })
  const field = Fields.findOne({ name })!._id
  const clover = grow(field, 'clover', '2026-01-01', undefined, { covered_area: 10 })
  grow(field, 'wheat', '2025-10-01', '2026-08-05')
  // The wrong size comes first and then the right one again, so a crop that was cut or stretched
  // on the way would show.
  for (const typed of [size, 20]) await jana.call('Orvana_Fields_ResizeField', { _id: field, size: typed })
  expect(FieldCrops.findOne(clover)!.covered_area).toBe(10)
})
