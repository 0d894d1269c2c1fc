/*
 * Works out whose land it is when a former field is taken back, on one small family tree. Each row
 * is asked twice: of the origins as they stand, and of what `stillAway` leaves of them. The two
 * differ only where another field was back before.
 */
import { expect, test } from 'vitest'
import { type Had, type Origin, type Origins, shareOf, stillAway } from './landOrigins.ts'

const day = new Date(2026, 9, 15)
const from = (_id: string, size: number, isBack = false): Origin => ({ _id, size, at: day, told: day, isBack })
/** A gave 3 ha to K, and B 2 ha; later K became E together with 5 ha of C. */
const land = (...back: string[]): Origins =>
  new Map([
    ['K', [from('A', 3, back.includes('A')), from('B', 2, back.includes('B'))]],
    ['E', [from('K', 5, back.includes('K')), from('C', 5, back.includes('C'))]],
  ])
/**
 * A field that isn't listed counts as 0 ha if another origin of the same land had some; if none
 * had, the land's own hectares decide.
 */
const wheat =
  (hectares: Record<string, number>): Had =>
  id =>
    hectares[id]

test.each<[what: string, back: string, of: string, origins: Origins, had: Had | undefined, all: number, rest: number]>([
  ['itself', 'A', 'A', land(), undefined, 1, 1],
  ['by its hectares', 'A', 'K', land(), undefined, 0.6, 0.6],
  ['by way of another field', 'A', 'E', land(), undefined, 0.3, 0.3],
  ['none where it gave nothing', 'C', 'K', land(), undefined, 0, 0],
  ['all that is left when the other one is back', 'B', 'K', land('A'), undefined, 0.4, 1],
  ['what is left when others are back', 'B', 'E', land('A'), undefined, 0.2, 2 / 7],
  ['none of what is back as a part of K', 'A', 'E', land('K'), undefined, 0, 0],
  ['all wheat where the other one had none', 'A', 'K', land(), wheat({ A: 3 }), 1, 1],
  ['no wheat where it had none itself', 'B', 'K', land(), wheat({ A: 3 }), 0, 0],
  ['wheat that was sown only on K', 'A', 'E', land(), wheat({ K: 5 }), 0.6, 0.6],
])('a field that is there again has of land that it had given away: %s', (_, back, of, origins, had, all, rest) => {
  expect(shareOf(back, of, origins, had)).toBeCloseTo(all)
  // With A back, K keeps B's 2 ha and E counts 2 + 5 = 7, so B has 2/7 of E, not 0.4 * 5/10 = 0.2.
  expect(shareOf(back, of, stillAway(back, origins), had)).toBeCloseTo(rest)
})
