/*
 * Runs hand-made rows through fuelResult and machinesResult and compares the CSV texts of the fuel
 * book and the machine book with exact expected lines. The rows are spread from a few shared
 * constants, so a changed number there moves lines and sums in several tests. The Czech texts have
 * to be loaded first, because headings and names of work are compared too. Sums are checked from
 * the same rows as the single lines, so both can be followed on paper.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { calculateBriefReport, type FuelReportRow, fuelResult } from './fuel.ts'
import { briefFuelCsv, fuelBothCsv, fuelCsv, fuelSummaryCsv } from './fuelExports.ts'
import { machinesBothCsv, machinesCsv, machinesSummaryCsv } from './machinesExports.ts'
import { machinesResult, type MachinesReportRow } from './machines.ts'

beforeAll(() => {
  for (const area of ['reports', 'core']) {
    const file = join(import.meta.dirname, `../../${area}/texts/cs.json`)
    addTexts('cs', JSON.parse(readFileSync(file, 'utf8')) as Record<string, string>)
  }
})

const machine = { machine_id: 'zetor', machine: 'Zetor 7745', registration: '1J3 0071' }
/**
 * Months count from zero, so this is 2 March. From 8:00 to 10:10 there are 130 minutes, which are
 * the 7800 seconds.
 */
const common = {
  fromDate: new Date(2026, 2, 2, 8),
  toDate: new Date(2026, 2, 2, 10, 10),
  duration: 7800,
  formattedDuration: '2 h 10 min',
}
/**
 * The name holds quotes and a semicolon, the two characters that could break a cell. 1234.567 l on
 * 10 ha make 123.4567 l/ha. Of the kilometres only trueDistance has some, as fuel is told by
 * hectares here.
 */
const onField = {
  ...machine,
  ...common,
  activity_type: 'fertilizing',
  specific_activity_type: 'fertilizing',
  landArea: 'Lhota',
  fieldName: 'U "lesa"; horní',
  square: '640-1130',
  code: '7204/3',
  customer: 'Novák',
  landAreaHa: 12.5,
  coveredAreaHa: 10,
  trueDistance: 4,
  distance: 0,
  fuel_unit: 'l/ha',
  fuel_consumed: 1234.567,
  fuel_consumed_ha: 123.4567,
  fuel_consumed_km: 0,
}
/**
 * 8 l in 20 km make 40 l/100km. It has no field, so the cells of a place stay empty.
 */
const drive = {
  ...machine,
  ...common,
  activity_type: 'transport',
  specific_activity_type: 'transport',
  trueDistance: 20,
  distance: 20,
  fuel_unit: 'l/100km',
  fuel_consumed: 8,
  fuel_consumed_ha: 0,
  fuel_consumed_km: 40,
}
/**
 * Formatted numbers hold no-break spaces, which would look like plain ones in the expected lines
 * and still differ. A text that ends with a line break leaves an empty last item, hence the ''
 * that closes the expected lists.
 */
const lines = (csv: string) => csv.replaceAll('\u00a0', ' ').split('\n')

test('the fuel book is written cell by cell', () => {
  const unmeasured = { ...onField, fieldName: undefined, square: undefined, coveredAreaHa: 0 }
  // With a fuel_error the fuel cells stay empty instead of showing zeros.
  const nothing = { fuel_unit: 'l/100km', fuel_consumed: 0, fuel_consumed_ha: 0, fuel_error: 'errWithArea' }
  const book = fuelResult([
    { ...onField, activity_id: '1', isLivestockActivity: false, fertilizer_type: 'HS' },
    { ...drive, activity_id: '2', isLivestockActivity: true },
    { ...unmeasured, ...nothing, activity_id: '3', isLivestockActivity: false },
  ] as unknown as FuelReportRow[])
  const time = '"02.03.2026 08:00 - 02.03.2026 10:10";"2 h 10 min"'
  const [headings, ...rows] = lines(fuelCsv(book))
  expect(headings?.split(';')).toHaveLength(18)
  expect(rows).toEqual([
    `"Zetor 7745 - 1J3 0071";"Novák";"Lhota";"U lesa; horní";"640-1130";"7204/3";${time};Polní práce;"Hnojení";"12,50";"10,00";"";"123,46";;;"1 234,57";`,
    `"Zetor 7745 - 1J3 0071";"";"";"";"";"";${time};Práce se zvířaty;"Přesun";"";"";"20,00";;"20,00";"40,00";"8,00";`,
    `"Zetor 7745 - 1J3 0071";"Novák";"Lhota";"";"";"7204/3";${time};Polní práce;"Hnojení";"12,50";"";"";;;;;`,
    '',
  ])
  // The row with the error adds nothing: 1234.567 + 8 = 1242.567 l, and 8 l in 20 km stay 40
  // l/100km.
  expect(lines(fuelSummaryCsv(book)).slice(1)).toEqual([
    '"Zetor 7745 - 1J3 0071";"10,00";"123,46";"20,00";"40,00";"1 242,57";',
    '',
  ])
  // The drive names no land area, yet its kind of work and its 8 l stand in the line of Lhota.
  expect(lines(briefFuelCsv(calculateBriefReport(book))).slice(1)).toEqual([
    '"Lhota";"Hnojení, Přesun";"1 242,57";',
    '',
  ])
  // Only titles and blank lines lack a semicolon, so this shows the order of the two parts and the
  // gap between them.
  expect(lines(fuelBothCsv(book)).filter(line => !line.includes(';'))).toEqual([
    'Souhrn podle strojů',
    '',
    'Podrobný deník',
    '',
  ])
})

test('the overview of machines has thirty cells in each line under twenty-nine headings', () => {
  const more = {
    driver: 'Jana',
    driver_company_branch: 'Statek',
    machine_company_branch: undefined,
    implement_name: 'Pluh',
    machine_repair_price: 60.5,
    machine_repair_hours: 2,
    sum_price: 121,
    activity_record_url: 'http://farma/1',
  }
  // Only the first row gets these; the drive shows what is written without them.
  const filled = {
    mth_start: 1200,
    mth_end: 1206.5,
    fuel_input: 80.5,
    fuel_input_place: 'dvůr',
    fullAreaHa: 12.5,
  }
  const result = machinesResult([
    { ...onField, ...more, ...filled, amount: 200, amount_unit: 'kg/ha', machine_repair_note: 'řemen' },
    { ...drive, ...more },
  ] as unknown as MachinesReportRow[])
  const [headings, ...rows] = lines(machinesCsv(result))
  // The heading line closes with a semicolon, so 29 headings split into 30 pieces.
  expect(headings?.split(';')).toHaveLength(30)
  const time = '"02.03.2026";"08:00";"10:10";"2 h 10 min"'
  expect(rows).toEqual([
    `"Jana";"Zetor 7745 - 1J3 0071";"Novák";"Statek";"";${time};"Hnojení";"Pluh";"12,50";"10,00";"12,50";"0,00";"200 kg/ha";"4,00";"U lesa; horní";"640-1130";"7204/3";"Lhota";"1 234,57";"1200 - 1206,5";"80,5";"dvůr";"60,50";"2,00";"řemen";"121,00";"http://farma/1";`,
    `"Jana";"Zetor 7745 - 1J3 0071";"";"Statek";"";${time};"Přesun";"Pluh";"0,00";"0,00";"0,00";"20,00";" ";"20,00";;;;;"8,00";"";"0";"";"60,50";"2,00";"";"121,00";"http://farma/1";`,
    '',
  ])
  // Twice 7800 s are 4 h 20 min. The 20 km are the drive alone, the 24 km include 4 on the field.
  // The 121,00 is twice the repair price of 60.5, not the sum_price, which happens to be the same
  // number.
  expect(lines(machinesSummaryCsv(result)).slice(1)).toEqual([
    '"Zetor 7745 - 1J3 0071";"4 h 20 min";"10,00";"12,50";"123,46";"20,00";"40,00";"24,00";"1 242,57";"121,00";"4,00"',
    '',
  ])
  expect(machinesBothCsv(result)).toContain(machinesSummaryCsv(result))
})

test('whoever adds up the times of the fuel book gets those that were worked, and merged work names its last day', () => {
  // Two rows of work 1 stand for two fields, and each carries the duration of the whole work.
  // Written only once for each work, the times add up to 4 h 20 min and not to 6 h 30 min.
  const rows = ['1', '1', '2'].map(activity_id => ({ ...onField, activity_id, isLivestockActivity: false }))
  const told = lines(fuelCsv(fuelResult(rows as unknown as FuelReportRow[])))
  // The duration is the eighth cell, but the semicolon inside the field name splits that cell in
  // two, so it is found at index 8.
  expect(told.slice(1, 4).map(row => row.split(';')[8])).toEqual(['"2 h 10 min"', '""', '"2 h 10 min"'])

  const merged = { ...onField, toDate: new Date(2026, 2, 4, 10) } as unknown as MachinesReportRow
  expect(machinesCsv(machinesResult([merged]))).toContain(';"02.03.2026 - 04.03.2026";"08:00";"10:00";')
})
