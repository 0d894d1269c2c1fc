/*
 * Feeds made-up works through `exportOf` and checks the rows, errors, span and kept ids that come
 * back; `isOneYear` is tested at the turn of a year. The `work` builder gives a work without
 * faults, and a case overrides just the part that it is about. `known` stands in for the look-ups,
 * over the small lists of products and fields at the top. Expected errors are written as the keys
 * of their texts, such as `eagri.export.fault.area`.
 */
import { expect, test } from 'vitest'
import type { Activity } from '../../../activities/data/activities.ts'
import type { Fertilizer } from '../codeLists/fertilizers.ts'
import { exportOf, type ExportLookUps } from './applications.ts'
import { isOneYear } from './importerApi.ts'

/**
 * It has no `organic_substance`, hence the 'N' that the first test expects under `organic`.
 */
const nitrate = { _id: 'n', ID: '3001', NAZ: 'LAV 27', MD: 'HE', KAT_N: '2', CH_N: 27, CH_CA: 7, KOEFPREP: 1, NS: null }
/**
 * One decision with a use for each organism, the shape from which `organismsOf` reads what a
 * product is for.
 */
const approved = (...SO: string[]) => [{ POUZITI: SO.map(name => ({ SO: name })) }]
/**
 * The number of organisms matters: 5027 has two, so a work must say which was meant, while 5015
 * has one, which is taken unasked. The last two are there for their flags, `is_sample` and
 * `user_id`.
 */
const products = [
  { _id: '5027', OJP: 'Tebukonazol', ROZHODNUTI: approved('fuzariózy klasů', 'fomová hniloba') },
  { _id: '5015', OJP: 'Metazachlor', ROZHODNUTI: approved('heřmánkovec') },
  { _id: 'sample', OJP: 'Ukázka', is_sample: true, ROZHODNUTI: approved('mšice') },
  { _id: 'ours', OJP: 'Jícha z kopřiv', user_id: 'jana', ROZHODNUTI: approved('mšice') },
]
/**
 * Two fields share this block, so rows that were grouped by block instead of by field id would run
 * together and fail the first test.
 */
const block = { land_area: { IDDPB: '81', CTVEREC: '660-1130', ZKOD: '001' } }
/**
 * `host` is set apart by `customer: 1`, and `new` has no `land_area` at all, which leads to the
 * fault `block`.
 */
const fields = [
  { _id: 'lom', name: 'U Lomu', ...block },
  { _id: 'les', name: 'Za lesem', ...block },
  { _id: 'host', name: 'Cizí', land_area: { IDDPB: '82', customer: 1 as const } },
  { _id: 'new', name: 'Zahrada' },
]

/**
 * The dose may be undefined, for the case that lacks one. An `input_id` other than `n` or `sample`
 * is not found by `known`.
 */
const fertilised = (dose: number | undefined, dose_unit: string, input_id = 'n') => ({
  id: input_id,
  input_type: 'fertilizer',
  input_id,
  input_name: 'Pytel',
  dose,
  dose_unit,
})
/**
 * `protection` carries what was said of the pest and the effect; left empty, the organism has to
 * follow from the product.
 */
const sprayed = (input_id: string, protection: object = {}, dose = 2) => ({
  id: input_id,
  input_type: 'protection',
  input_id,
  input_name: 'Postřik',
  dose,
  dose_unit: 'l/ha',
  protection,
})
/**
 * `more` replaces whole properties: a case that gives `inputs` or `land_areas` loses the default
 * ones and must list all it needs.
 */
const work = (more: object = {}): Activity =>
  ({
    _id: 'work',
    activity_type: 'fertilizing',
    from_date: new Date('2026-03-10T08:00'),
    inputs: [fertilised(200, 'kg/ha')],
    land_areas: [{ land_area_id: 'lom', covered_area: 3 }],
    ...more,
  }) as unknown as Activity

const sample = { ...nitrate, is_sample: true }
const known: ExportLookUps = {
  field: id => fields.find(({ _id }) => _id === id),
  // Only `lom` has a crop, so that a row without one, with an empty `crop_name`, is covered too.
  crop: (_, { _id }) => (_id === 'lom' ? { id: 'c1', name: 'Řepka' } : undefined),
  fertilizer: id => ({ n: nitrate, sample })[id] as Fertilizer | undefined,
  protection: id => products.find(({ _id }) => _id === id),
  // No work has taken in others here; the test of what is kept puts its own `former` in place of
  // this.
  former: () => [],
}
const prepared = (...works: Activity[]) => exportOf(works, 0, known)

test('a work on two fields is told of each, its amount spread over both and its product with what it holds', () => {
  const land_areas = [
    { land_area_id: 'les', covered_area: 1 },
    { land_area_id: 'lom', covered_area: 3 },
  ]
  // It is handed over before the earlier work, so the order of the applications below proves that
  // they are sorted by date.
  const later = work({ _id: 'later', from_date: new Date('2026-04-02T08:00'), application_type: 'S' })
  const { rows, errors, span } = prepared(later, work({ land_areas, inputs: [fertilised(0.8, 't')] }))
  expect(errors).toEqual([])
  expect(span).toEqual({ from: new Date('2026-03-10T08:00'), to: later.from_date })
  // 0.8 t over 1 + 3 = 4 hectares is 0.2 t/ha. Both fields get this same dose, whatever their own
  // size.
  const kilograms = { dose: 0.2, unit: 't/ha', id: '3001', name: 'LAV 27', n: 27, ca: 7, organic: 'N' }
  // Rows follow the names, U Lomu before Za lesem, although the work lists `les` first. The later
  // work falls into the first row because field and crop are the same.
  expect(rows).toMatchObject([
    {
      field: { _id: 'lom', name: 'U Lomu' },
      crop_name: 'Řepka',
      applications: [
        { activity_id: 'work', size: 3, type: 'V', fertilizers: [kilograms], plant_protection: [] },
        { activity_id: 'later', size: 3, type: 'S', fertilizers: [{ dose: 200, unit: 'kg/ha' }] },
      ],
    },
    { field: { _id: 'les' }, crop_name: '', applications: [{ size: 1, fertilizers: [kilograms] }] },
  ])
})

/**
 * The reason names two organisms, yet the chosen one alone counts. `is_efficient: false` is what
 * turns the 'A' of the other cases into 'N'.
 */
const chosen = { targetOrganism: 'fomová hniloba', reason: 'fuzariózy klasů, fomová hniloba', is_efficient: false }
// The columns are the input, the organism's name, its id in the register and the effect. A typed
// organism that the product isn't approved for keeps its name but gets an empty id.
test.each([
  ['was chosen', sprayed('5027', chosen), 'fomová hniloba', 'fomová hniloba', 'N'],
  ['is the only one that the product is for', sprayed('5015'), 'heřmánkovec', 'heřmánkovec', 'A'],
  ['was typed and is not in the register', sprayed('5015', { targetOrganism: 'svlačec' }), 'svlačec', '', 'A'],
])('the organism that %s', (_, input, target_organism, target_organism_id, efficient) => {
  const { rows, errors } = prepared(work({ inputs: [input] }))
  // Even the organism that the register lacks is no fault: it is enough that there is exactly one.
  expect(errors).toEqual([])
  const [product] = rows[0]!.applications[0]!.plant_protection
  expect(product).toMatchObject({ target_organism, target_organism_id, efficient, dose: 2, unit: 'l/ha' })
})

const on = (land_area_id: string, covered_area = 3) => ({ land_areas: [{ land_area_id, covered_area }] })
// The last column tells two kinds of fault apart: 0 rows where the work or field is dropped before
// an application is made, 1 where the application is shown with its error.
test.each<[what: string, more: object, faults: string[], rows: number]>([
  ['was archived', { archived: new Date() }, ['fault.archived'], 0],
  ['is still a plan', { planned: true, done: false }, ['fault.planned'], 0],
  ['was a plan and is done', { planned: true, done: true }, [], 1],
  ['nobody has confirmed', { is_not_confirmed: true }, ['fault.unconfirmed'], 0],
  ['was grazing', { inputs: [{ id: 'p', input_type: 'pasture' }] }, ['fault.grazing'], 0],
  ['used nothing', { inputs: [] }, ['fault.nothing'], 0],
  ['names no field', { land_areas: [] }, ['fault.noField'], 0],
  ['names a field that is gone', on('gone'), ['fault.fieldGone'], 0],
  ['was done for a customer', on('host'), ['fault.customer'], 0],
  ['lies on no soil block', on('new'), ['fault.block'], 1],
  ['covered nothing', on('lom', 0), ['fault.area'], 1],
  ['lacks a dose', { inputs: [fertilised(undefined, 'kg/ha')] }, ['product.dose'], 1],
  ['is counted in sacks', { inputs: [fertilised(6, 'ks')] }, ['product.unit'], 1],
  ['used a fertiliser that the register has lost', { inputs: [fertilised(5, 't', 'x')] }, ['product.fertilizer'], 1],
  ['used one that was only a sample', { inputs: [fertilised(5, 't', 'sample')] }, ['product.sample'], 1],
  ['was sprayed with such a sample', { inputs: [sprayed('sample')] }, ['product.sample'], 1],
  ['used a product that it has lost', { inputs: [sprayed('x', chosen)] }, ['product.protection'], 1],
  ["used the farm's own product", { inputs: [sprayed('ours')] }, ['product.own'], 1],
  ['may have been against several pests', { inputs: [sprayed('5027')] }, ['product.organism'], 1],
])('a work that %s', (_, more, faults, count) => {
  const { rows, errors, span } = prepared(work(more))
  // The whole list is compared, so a second, unexpected fault fails the case as well.
  expect(errors.map(({ error }) => error)).toEqual(faults.map(fault => `eagri.export.${fault}`))
  expect(rows).toHaveLength(count)
  // Row and application must both be marked, or neither. With no rows `every` is true by itself,
  // so the count above has to be checked separately.
  expect(rows.every(row => !!row.error === faults.length > 0 && !!row.applications[0]!.error === !!row.error)).toBe(
    true,
  )
  // The one application has a fault or there is none, and either way no date is left for a span.
  expect(!!span).toBe(!faults.length)
})

test('what is never reported from here is said once, and what can not be told now stays at the portal', () => {
  const grazing = { inputs: [{ id: 'p', input_type: 'pasture' }] }
  // A dose of 0 counts as missing, so this work gets a row with an error and its application is
  // kept.
  const emptied = work({ _id: 'emptied', inputs: [fertilised(0, 'kg/ha')] })
  const asides = [work({ _id: 'May', ...grazing }), work({ _id: 'June', ...grazing }), work(on('host'))]
  // `former` answers `part` for every work here, yet it shows up in `kept` once: works that are
  // put aside return before anything is kept.
  const { rows, errors, kept } = exportOf([...asides, emptied], 0, { ...known, former: () => ['part'] })
  // The fault of the emptied work is among the errors too, without `aside`. Two grazings make a
  // single line.
  expect(errors.filter(({ aside }) => aside).map(({ error }) => error)).toEqual([
    'eagri.export.fault.grazing',
    'eagri.export.fault.customer',
  ])
  expect(rows).toHaveLength(1)
  expect(kept).toEqual(['emptied-lom', 'part-lom'])
})

// The two are only a number, without records, so a single line speaks for both.
test('works that were deleted since are counted', () => {
  expect(exportOf([], 2, known).errors).toMatchObject([{ error: 'eagri.export.fault.gone', aside: true }])
})

// Times without a zone are read as local ones. Half an hour from midnight, a year taken in UTC
// would be the wrong one in zones further off than that.
test.each([
  ['2026-01-01T00:30', '2026-12-31T23:30', true],
  ['2025-12-31T23:30', '2026-01-01T00:30', false],
])('%s and %s lie in one year: %s', (from, to, one) => {
  expect(isOneYear({ from: new Date(from), to: new Date(to) })).toBe(one)
})
