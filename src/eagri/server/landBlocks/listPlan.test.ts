import { expect, test } from 'vitest'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import type { Field } from '../../../fields/data/fields.ts'
import type { ListedField } from '../../data/landBlocks.ts'
import { planOf } from './listPlan.ts'

const now = new Date('2026-04-10T09:00')
const stored = (_id: string, size: number) => ({ _id, size, valid_from: startOfDay('2020-01-01') }) as Field
const [whole, other] = [stored('whole', 10), stored('other', 4)]
const part: ListedField = { name: 'Díl', size: 4, valid_from: startOfDay('2026-04-10') }

test.each<[string, given: ListedField[], gone: Field[], resizedSince: string | undefined, fates: string[]]>([
  ['renamed', [{ _id: 'whole', name: 'Lán' }], [], undefined, ['stays']],
  ['found to be smaller all the time', [{ _id: 'whole', size: 8 }], [], undefined, ['stays']],
  ['smaller since a day', [{ _id: 'whole', size: 8 }], [], '2026-03-01', ['ends']],
  ['divided', [{ _id: 'whole', size: 6 }, part], [], undefined, ['ends', 'begins']],
  ['joined with another one', [{ _id: 'whole', size: 14 }], [other], undefined, ['ends']],
  [
    'ended the day before another one begins',
    [{ _id: 'whole', valid_to: endOfDay('2026-04-09') }, part],
    [],
    undefined,
    ['makesWay', 'begins'],
  ],
  [
    'ended the day before, and was smaller',
    [{ _id: 'whole', size: 6, valid_to: endOfDay('2026-04-09') }, part],
    [],
    undefined,
    ['makesWay', 'begins'],
  ],
  [
    'divided on the day on which it ends',
    [{ _id: 'whole', size: 6, valid_to: endOfDay('2026-04-10') }, part],
    [],
    undefined,
    ['ends', 'begins'],
  ],
])('a field that is %s', (_, given, gone, since, fates) => {
  const rows = given.map(row => ({ given: row, field: row._id ? whole : undefined }))
  const resizedSince = since ? startOfDay(since) : undefined
  const plan = planOf({ rows, gone, ever: [whole, other], day: now, now, resizedSince })
  expect(plan.rows.map(({ fate }) => fate)).toEqual(fates)
})
