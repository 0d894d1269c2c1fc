import { expect, test } from 'vitest'
import { dayOf } from '../../core/data/dates.ts'
import { daysOfSown } from './sownCrop.ts'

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
