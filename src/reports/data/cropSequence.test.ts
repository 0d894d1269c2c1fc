/*
 * Checks which works are taken for a crop's sowing and harvest, which crop names count as one
 * kind, and that rows grouped by field unfold into the same rows. The works are plain objects with
 * just the fields that sownAndHarvested reads.
 */
import { expect, test } from 'vitest'
import type { Activity } from '../../activities/data/activities.ts'
import { byFields, type CropsReportRow, rowsOf, sownAndHarvested } from './cropSequence.ts'
import { isSameKind } from './sowings.ts'

/**
 * The _id is made of the type and the first day, so a case can name the work it expects by its
 * date alone.
 */
const work = (activity_type: string, from: string, to = from, inputs?: Activity['inputs']) => ({
  _id: `${activity_type} ${from}`,
  activity_type,
  inputs,
  from_date: new Date(`${from}T08:00`),
  to_date: new Date(`${to}T17:00`),
})
/**
 * Sowings made here name their plants; those made by work alone name none, and are taken only when
 * no sowing names the crop.
 */
const sown = (crops: string, day: string) =>
  work('planting', day, day, crops.split(' ').map(id => ({ input_type: 'crop', input_id: id })) as Activity['inputs'])
const [sowing, harvest] = ['planting', 'harvesting']

// Each case gives the day the entry begins, the works in order, and the expected days of sowing
// and harvest. Where only rape is sown in August, it neither names wheat nor lies near 1 January,
// so no sowing is found. Of two cuts the one that ends on 3 June wins over that of 1 June, though
// it began earlier.
test.each([
  [
    'a winter crop',
    '2025-09-20',
    [work(sowing, '2025-09-20'), work(harvest, '2026-07-20')],
    '2025-09-20',
    '2026-07-20',
  ],
  ['one that the registry begins with the year', '2026-01-01', [work(sowing, '2025-09-20')], '2025-09-20', undefined],
  [
    'one whose entry runs on when the next is sown',
    '2026-01-01',
    [sown('wheat', '2025-09-20'), sown('rape', '2026-08-20')],
    '2025-09-20',
    undefined,
  ],
  [
    'one whose own sowing nobody has written down, when the next is sown',
    '2026-01-01',
    [sown('rape', '2026-08-20')],
    undefined,
    undefined,
  ],
  ['a mixture sown by its parts', '2026-04-10', [sown('clover ryegrass', '2026-04-12')], '2026-04-12', undefined],
  [
    'a mixture of what had grown there alone before',
    '2027-03-10',
    [sown('barley oats', '2027-03-12')],
    '2027-03-12',
    undefined,
  ],
  ['one sown twice', '2026-03-01', [work(sowing, '2026-03-10'), work(sowing, '2026-04-02')], '2026-03-10', undefined],
  ['the harvest of what stood there before', '2025-09-20', [work(harvest, '2025-07-20')], undefined, undefined],
  [
    'one whose straw was fetched later',
    '2025-09-20',
    [
      work(harvest, '2026-07-20'),
      { ...work(harvest, '2026-08-08'), activity_data: { product_name: 'Sláma pšeničná' } },
    ],
    undefined,
    '2026-07-20',
  ],
  [
    'the cut that ended last',
    '2025-04-01',
    [work(harvest, '2025-05-20', '2025-06-03'), work(harvest, '2025-06-01')],
    undefined,
    '2025-05-20',
  ],
])('%s', (_, begun, works, sownOn, harvested) => {
  const ends = sownAndHarvested(works, { begun, isIt: id => id === 'wheat' })
  // An undefined day stays undefined here, so the same line also checks that no sowing was found.
  expect(ends.sowing?._id).toBe(sownOn && `planting ${sownOn}`)
  expect(ends.harvest?._id).toBe(harvested && `harvesting ${harvested}`)
})

// Two unknown names are not the same kind, even though they are equal.
test.each([
  ['Kukuřice na zrno', 'Kukuřice na siláž', true],
  ['Pšenice ozimá', 'Pšenice jarní', false],
  ['Pšenice ozimá', 'Pšenice tvrdá', true],
  ['Pšenice ozimá', 'Kukuřice na siláž', false],
  [undefined, undefined, false],
])('whether %s may have been sown as %s', (one, other, same) => {
  expect(isSameKind(one, other)).toBe(same)
})

test('what is sent by fields is shown crop by crop again', () => {
  const land = { landArea: 'Lhota', square: '660-1130', code: '1', landAreaHa: 10, coveredAreaHa: 9.5 }
  const row = (_id: string, crop: string, more: Partial<CropsReportRow> = {}): CropsReportRow => ({
    ...land,
    _id,
    field_id: _id,
    fieldName: `Pole ${_id}`,
    field_crop_id: undefined,
    crop,
    crops: [],
    variety: '',
    crop_id: '105',
    crop_mixture: undefined,
    crop_from: new Date(0),
    crop_to: undefined,
    ...more,
  })
  // Rows of one field must stand together, as byFields compares each with the last field only.
  // Filled and empty varieties and crops are both here, because empty ones are left out when sent
  // and put back by rowsOf.
  const rows = [row('a', 'Pšenice', { variety: 'Annie' }), row('a', 'Hrách', { crops: ['Oves'] }), row('b', 'Řepka')]
  const sent = byFields(rows)
  expect(sent.map(({ sequence }) => sequence.length)).toEqual([2, 1])
  expect(rowsOf(sent)).toEqual(rows)
})
