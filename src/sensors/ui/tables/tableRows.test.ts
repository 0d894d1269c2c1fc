/*
 * Checks which columns a sensor's table has, how records become rows, and what a column comes to.
 * Records are built from little more than the fields a case needs.
 */
import { expect, test } from 'vitest'
import { summaryOf, tableColumns, tableRows } from './tableRows.ts'

const record = (given: object) => ({ _id: '', addr: '', date: new Date(0), ...given }) as never

// Columns keep the table's own order, whatever the sensor lists; humidity gets no extremes here
// though a maximum was recorded.
test.each([
  [
    'hours bring the extremes of temperatures',
    ['temp1', 'hum1', 'rainVolume'],
    { max_temp1: 4, min_temp1: 1, max_hum1: 80 },
    ['temp1', 'max_temp1', 'min_temp1', 'rainVolume', 'hum1'],
  ],
  ['single measurements have none', ['hum1', 'temp1'], {}, ['temp1', 'hum1']],
  ['a probe in the soil has two columns', ['temp1', 'soil2', 'nc5'], {}, ['temp1', 'tempSoil2', 'humSoil2']],
])('%s', (_, sensors, given, columns) => {
  expect(tableColumns({ type: 'meteo8', sensors }, [record(given)])).toEqual(columns)
})

// A failed reading repeats the direction before it; at the start it takes the most frequent known
// one, and with none known the cell is empty.
test.each([
  [
    ['NE', 'err', 'E', 'err'],
    ['SV', 'SV', 'V', 'V'],
  ],
  [
    ['err', 'SW', 'SW', 'N'],
    ['JZ', 'JZ', 'JZ', 'S'],
  ],
  [
    ['err', 'err', 'err', 'N'],
    ['S', 'S', 'S', 'S'],
  ],
  [['err'], ['']],
])('a vane that reads %j is shown as %j', (read, shown) => {
  const records = read.map(windDir => record({ data: { windDir } }))
  expect(tableRows(records, ['windDir']).map(({ windDir }) => windDir)).toEqual(shown)
  // The records themselves must keep what the vane read.
  expect(records.map(({ data }: { data: { windDir: string } }) => data.windDir)).toEqual(read)
})

test('values stand in the unit of their heading, with what they come to', () => {
  const records = [
    record({ data: { pressure: 97_312, soil1: { temp: 8.46 } }, rain: { volumeMm: 0.25 }, windSpeed: 10 }),
    record({ data: { pressure: 97_512 }, rain: { volumeMm: 1 }, windSpeed: 20 }),
  ]
  const rows = tableRows(records, ['pressure', 'tempSoil1', 'rainVolume', 'windSpeed'])
  expect(rows[0]).toMatchObject({ pressure: 973.1, tempSoil1: 8.5, rainVolume: 0.25, windSpeed: 10 })
  const summary = (column: string) => summaryOf(rows, column)?.value
  // Rain is added up and wind averaged; the second record has no soil temperature, which is left
  // out rather than counted as 0, and hum1 is no column of these rows.
  expect([summary('rainVolume'), summary('windSpeed'), summary('tempSoil1'), summary('hum1')]).toEqual([
    1.25,
    15,
    8.5,
    undefined,
  ])
})
