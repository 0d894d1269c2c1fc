import { expect, test } from 'vitest'
import { dayOf } from '../../core/data/dates.ts'
import { correctedCrop, daysOfSown } from './sownCrop.ts'

const wheat = { day: new Date('2026-09-25T14:00'), crop_id: 'wheat', crop_name: 'Pšenice ozimá' }
const grown = (crop_id: string, from: string, to?: string) => ({
  crop_id,
  valid_from: new Date(`${from}T00:00`),
  ...(to && { valid_to: new Date(`${to}T00:00`) }),
})

test.each([
  ['a free field', [], '2026-09-25 2027-08-31'],
  ['harvested before', [grown('barley', '2026-01-01', '2026-08-31')], '2026-09-25 2027-08-31'],
  [
    'barley holds the field to the end of its year',
    [grown('barley', '2026-01-01', '2026-12-31')],
    '2027-01-01 2027-08-31',
  ],
  [
    'after winter wheat that is recorded to the end of its year',
    [grown('wheat', '2026-01-01', '2026-12-31')],
    '2027-01-01 2027-08-31',
  ],
  ['recorded already, to be harvested earlier', [grown('wheat', '2026-09-20', '2027-07-31')], undefined],
  ['planned already', [grown('wheat', '2027-01-01', '2027-12-31')], undefined],
  ['another crop is planned', [grown('maize', '2027-04-01', '2027-12-31')], undefined],
  ['grass without an end', [grown('grass', '2024-01-01')], undefined],
])('winter wheat, %s', (_, recorded, days) => {
  const found = daysOfSown(wheat, recorded)
  expect(found && `${dayOf(found.valid_from)} ${dayOf(found.valid_to)}`).toBe(days)
})

const earlier = { ...wheat, day: new Date('2026-09-23T08:00') }
const barley = { ...earlier, crop_id: 'barley', crop_name: 'Ječmen ozimý' }
const founded = grown('wheat', '2026-09-25', '2027-08-31')
const afterMaize = [grown('maize', '2026-04-01', '2026-12-31'), grown('wheat', '2027-01-01', '2027-08-31')]
test.each([
  ['was on another field', wheat, undefined, [founded], 'wheat –'],
  ['was on this field after all', undefined, wheat, [], '– 2026-09-25 2027-08-31'],
  ['was on another field, behind what still held this one', wheat, undefined, afterMaize, 'wheat –'],
  ['was two days earlier', wheat, earlier, [founded], 'wheat 2026-09-23 2027-08-31'],
  [
    'was two days earlier, of a crop that was harvested in July',
    wheat,
    earlier,
    [grown('wheat', '2026-09-25', '2027-07-20')],
    'wheat 2026-09-23 2027-07-20',
  ],
  ['was of another crop', wheat, barley, [founded], 'wheat 2026-09-23 2027-08-31'],
  ['was on another field, where the crop was recorded by hand', wheat, undefined, [grown('wheat', '2026-09-01')], ''],
])('a sowing %s', (_, before, after, recorded, said) => {
  const found = correctedCrop(before, after, recorded as (typeof founded)[])
  const days = found?.days && `${dayOf(found.days.valid_from)} ${dayOf(found.days.valid_to)}`
  expect(found ? `${found.crop?.crop_id ?? '–'} ${days ?? '–'}` : '').toBe(said)
})
