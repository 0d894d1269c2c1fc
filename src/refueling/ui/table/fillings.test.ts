import { expect, test } from 'vitest'
import { readCsv } from '../../../widgets/data/sheets.ts'
import type { Refuelling } from '../../data/refueling.ts'
import { driverNameOf, fillingsCsv, machineNameOf, plateOf, sumsOf, worksOf } from './fillings.ts'

const filling = (told: object) =>
  ({
    _id: '1',
    trans_date: new Date('2026-05-15T08:30:00+02:00'),
    trans_quantity: 100,
    trans_price_unit_tax: 30,
    trans_price_total_tax: 3000,
    ...told,
  }) as Refuelling

test('the mean price counts each litre, and what is no number adds nothing', () => {
  const cheap = filling({ trans_quantity: 300, trans_price_unit_tax: 20, trans_price_total_tax: 6000 })
  expect(sumsOf([filling({}), cheap])).toEqual({
    trans_quantity: 400,
    trans_price_unit_tax: 22.5,
    trans_price_total_tax: 9000,
  })
  expect(sumsOf([filling({ trans_quantity: NaN, trans_price_total_tax: undefined })])).toEqual({
    trans_quantity: 0,
    trans_price_unit_tax: 0,
    trans_price_total_tax: 0,
  })
})

test('what was cancelled counts for nothing, and the export says so', () => {
  const cancelled = filling({ status: 'reverted', trans_price_unit_tax: 90 })
  expect(sumsOf([filling({}), cancelled])).toEqual(sumsOf([filling({})]))
  const [, row, gone, sums] = readCsv(fillingsCsv([filling({}), cancelled])).map(cells => cells.filter(Boolean).at(-1))
  expect([gone, sums]).toEqual(['refueling.cancelled', row])
})

test('an export keeps its cells, whatever names the stations have', () => {
  const odd = filling({ merchant_name: 'Kolín; "sever"', device_evidence_number: '00123' })
  const [, row, sums] = readCsv(fillingsCsv([odd]))
  expect(row?.slice(0, 7)).toEqual(['15.05.2026 08:30', '', '', '00123', '', 'Kolín; sever', ''])
  expect(sums?.[7]).toBe(row?.[7])
  expect(fillingsCsv([]).split('\n')).toHaveLength(2)
})

test.each([
  ['car', ['ride', 'work']],
  ['tractor', ['work']],
  [undefined, ['work']],
])('of a machine of the type %s these works share the fuel: %j', (type, shared) => {
  const activities = [
    { _id: 'ride', activity_type: 'transport' },
    { _id: 'work', activity_type: 'spraying' },
  ]
  const works = worksOf(filling({ activities, ...(type && { machine: { _id: 'm', type } }) }))
  expect(works.map(({ _id }) => _id)).toEqual(shared)
})

test('names are those of the farm, the plate is that seen at the station', () => {
  const paired = filling({
    device_name: 'JD 6',
    device_number_plate: '1AB 2345',
    driver_name: 'NOVAK',
    machine: { _id: 'm', name: 'John Deere', registration: '9XX 9999' },
    user: { _id: 'u', name: 'Jan Novák' },
  })
  expect([machineNameOf(paired), plateOf(paired), driverNameOf(paired)]).toEqual([
    'John Deere',
    '1AB 2345',
    'Jan Novák',
  ])
})
