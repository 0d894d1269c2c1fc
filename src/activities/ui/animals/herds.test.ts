import { expect, test } from 'vitest'
import { premisesIn, recordOf, timeIn } from './herds.ts'

const category = { attributes: { Kod: '9', Popis: 'Dojnice' } }
const told = (Provozovna: object) => ({ status: 'fulfilled', value: { KrmneDnyResult: { Provozovna } } }) as never
const failed = { status: 'rejected', reason: new Error('The registry is down') } as const

test('one premise that answers is shown, though another fails', () => {
  const premise = { RegistracniCislo: 'CZ1', Staj: { Staj: '1', Kategorie: category } }
  expect(premisesIn([failed, told(premise)])).toEqual([
    { RegistracniCislo: 'CZ1', Staj: [{ Staj: '1', Kategorie: [category] }] },
  ])
  expect(premisesIn([failed])).toBeUndefined()
})

test.each([
  ['days that have passed, to their end', new Date(2026, 2, 31), new Date(2026, 2, 31, 23, 59, 59, 999)],
  ['today, until now', new Date(2026, 5, 2), new Date(2026, 5, 2, 9, 30)],
])('a record covers %s', (_, last, end) => {
  const record = recordOf('CZ1/1-9', new Date(2026, 2, 1, 14), last, new Date(2026, 5, 2, 9, 30))
  expect(timeIn(record.f)).toEqual(new Date(2026, 2, 1))
  expect(timeIn(record.t)).toEqual(end)
})
