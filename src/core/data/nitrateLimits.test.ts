/*
 * Pins down the nitrogen limits and the yield level they depend on. The first table goes from
 * crop, answers and level to a limit, the second from a soil code to a level, and the last test
 * from a land block and a day to a level. In use the level found for the land is what the limit is
 * looked up with, so an undefined level has to be accepted there.
 */
import { expect, test } from 'vitest'
import { Nitro2016, type YieldLevel } from './nitrateLimits.ts'
import { Nitro2016Data } from './tables/nitrateLimits.ts'

// Figures from appendix 3 of the government regulation on vulnerable zones.
test.each<[what: string, cropId: string, answers: object, level: YieldLevel | undefined, limit: number | undefined]>([
  ['winter wheat for bread', '105', {}, 2, 200],
  ['winter wheat for feed', '105', { q_105_108: true }, 2, 180],
  ['malting barley', '96', { q_96: null }, 1, 90],
  ['feed barley', '96', { q_96: true }, 1, 110],
  ['late potatoes', '1', {}, 3, 190],
  ['early potatoes', '1', { q_1_430: true }, 3, 160],
  ['seed potatoes, whatever was answered', '421', { q_1_430: true }, 3, 150],
  ['silage maize', '433', {}, 3, 240],
  ['rapeseed, the same everywhere', '260', {}, undefined, 230],
  ['peas, also a vegetable', '363', {}, 3, 40],
  ['grass on arable land', '320', {}, 1, 200],
  ['a crop of two rows takes the first', '359', {}, 1, 110],
  ['wheat on land without a yield level', '105', {}, undefined, undefined],
  ['an unknown crop', '999', {}, 2, undefined],
])('%s', (_, cropId, answers, level, limit) => {
  // A missing level leaves wheat without a limit, yet rapeseed still gets 230, because its figure
  // doesn't vary by level.
  expect(Nitro2016.findNitroLimit(cropId, answers, level)).toBe(limit)
  // With 'T' as the fourth argument the answer is 160 for every row, even for the unknown crop and
  // where the level is missing.
  expect(Nitro2016.findNitroLimit(cropId, answers, level, 'T')).toBe(160)
})

// Codes are text: as a number, '04011' would lose its leading zero. No code gives no level.
test.each([
  ['50100', 3],
  ['85011', 1],
  ['22411', 3],
  ['25211', 2],
  ['36000', 3],
  ['35800', 3],
  ['04011', 1],
  ['74700', 2],
  [undefined, undefined],
])('soil %s has the yield level %s', (code, level) => {
  expect(Nitro2016Data.appendix3tab1getYieldLevelByBpejCode(code)).toBe(level)
})

// Areas arrive as text but must be compared as numbers: on 2019-01-01 the larger is 10.4 against
// 2.1, while in text order '10.4' comes before '2.1' and level 2 would win.
test('the yield level is that of most of the land on the day', () => {
  const record = (VYNOSHLADINAKOD: string, VYMPREKRYV: string, PLATNOSTOD: string, PLATNOSTDO?: string) => ({
    VYNOSHLADINAKOD,
    VYMPREKRYV,
    PLATNOSTOD,
    PLATNOSTDO,
  })
  // VYNOSHLADINA is a list here and BPEJ a single record, so both shapes the registry data can
  // take are covered.
  const land_area = {
    VYNOSHLADINA: [
      record('1', '9.5', '2015-01-01', '2018-12-31'),
      record('2', '2.1', '2019-01-01'),
      record('3', '10.4', '2019-01-01'),
    ],
    BPEJ: { BPEJKOD: '85011', PLATNOSTOD: '2010-01-01' },
  }
  // An hour before midnight on the closing day the first record still holds: PLATNOSTDO is
  // inclusive, whatever the time of day.
  expect(Nitro2016.getYieldLevel({ land_area }, new Date(2018, 11, 31, 23))).toBe(1)
  expect(Nitro2016.getYieldLevel({ land_area }, '2019-01-01')).toBe(3)
  // No yield record had begun by 2012, so the soil code 85011 decides, which the table above puts
  // at level 1.
  expect(Nitro2016.getYieldLevel({ land_area }, '2012-06-01')).toBe(1) // by its soil
  // The soil stands in only where yield records exist but none holds on the day; with no
  // VYNOSHLADINA at all the level stays undefined, though the soil is known.
  expect(Nitro2016.getYieldLevel({ land_area: { BPEJ: land_area.BPEJ } }, '2019-01-01')).toBeUndefined()
})
