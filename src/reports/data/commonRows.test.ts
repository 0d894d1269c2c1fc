/*
 * Checks when otherBlockOn names the block that a work was done on, and when it keeps silent
 * because the crop's block says enough.
 */
import { expect, test } from 'vitest'
import { otherBlockOn } from './commonRows.ts'

const on = (ZKOD: string, PLATNOSTOD: string) => ({ land_area: { ZKOD, CTVEREC: '660-1120', PLATNOSTOD } })
const field = (_id: string, land: object) => ({ _id, valid_from: new Date('2019-03-01T00:00'), ...land }) as never
/**
 * The old number holds through 2026-04-09, so the two days tested lie on either side of the
 * change.
 */
const renumbered = field('a', {
  ...on('2005/1', '2026-04-10'),
  former_blocks: [{ ZKOD: '2005', CTVEREC: '660-1120', PLATNOSTDO: '2026-04-09' }],
})
const whole = field('whole', on('2001', '2026-04-10'))
const part = field('part', on('2001/1', '2026-04-10'))
/**
 * This block dates from 2015, before the worked field began in 2019, so it doesn't pass for a
 * later division.
 */
const joined = field('joined', on('2002', '2015-01-01'))

test.each([
  ['before its block was renumbered', '2026-04-09', renumbered, renumbered, '660-1120 2005'],
  ['after that', '2026-04-10', renumbered, renumbered, undefined],
  ['before its block was divided', '2026-04-09', whole, part, '660-1120 2001'],
  ['after that, on a field that the farm divided later', '2026-04-20', whole, part, undefined],
  ['before it was joined with a field on another block', '2026-04-20', whole, joined, '660-1120 2001'],
])('a work on land is named by its own block %s', (_, day, land, now, expected) => {
  expect(otherBlockOn(day, land, now)).toBe(expected)
})
