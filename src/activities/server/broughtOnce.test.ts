/*
 * Checks which works bring nothing to the store when a crop was both harvested and carted. Each
 * row builds its works with the helpers below, `withLoads` puts loads together with their
 * harvests, and `givingWay` picks from each batch the ones that step back. No server or collection
 * is needed.
 */
import { describe, expect, test } from 'vitest'
import { type Brought, givingWay, withLoads } from './broughtOnce.ts'

/**
 * `isCloverOrGrass` has to know this code: only then do 9.2 t of hay pass for 10 t mown, being 0.8
 * t apart where 1.5 t are allowed.
 */
const RYEGRASS = '321'
const WHEAT = '105'
const day = (number: number) => new Date(2031, 5, number, 18)
const brought = (_id: string, tonnes: number, more: Partial<Brought>): Brought => ({
  _id,
  tonnes,
  fields: ['louka'],
  day: day(10),
  isLoad: false,
  isNamed: false,
  goods: '',
  store: 'filledIn',
  written: day(10),
  ...more,
})
const mown = (_id: string, tonnes: number, more: Partial<Brought> = {}) =>
  brought(_id, tonnes, { crop: RYEGRASS, goods: 'travni smes', ...more })
/**
 * Has no crop and a typed name that differs from that of the mown grass, so it can be matched by
 * its amount alone.
 */
const hay = (_id: string, tonnes: number, more: Partial<Brought> = {}) =>
  brought(_id, tonnes, { isLoad: true, isNamed: true, goods: 'seno', ...more })
const reaped = (_id: string, tonnes: number, more: Partial<Brought> = {}) =>
  brought(_id, tonnes, { crop: WHEAT, goods: 'psenice', ...more })
const grain = (_id: string, tonnes: number, more: Partial<Brought> = {}) =>
  reaped(_id, tonnes, { isLoad: true, ...more })

// With a chosen store the half decides: 9.2 t of hay are more than half of 10 t, so the harvest
// gives way, but 20 t of grain are not more than half of 80 t, so it stays.
describe('a crop that was harvested and carted is stored once', () => {
  test.each<[string, Brought[], out: string[]]>([
    ['hay in one load', [mown('cut', 10), hay('a', 9.2)], ['a']],
    ['hay in two loads', [mown('cut', 10), hay('a', 5), hay('b', 4.2)], ['a', 'b']],
    ['hay of which half is still to come', [mown('cut', 10), hay('a', 5)], []],
    ['hay that two call otherwise', [mown('cut', 10), hay('a', 5), hay('b', 4.2, { goods: 'otava' })], ['a', 'b']],
    ['hay of two days', [mown('cut', 10), hay('a', 5), hay('b', 4.2, { day: day(13) })], ['a', 'b']],
    [
      'hay of two cuts',
      [mown('cut', 10), hay('a', 5), hay('b', 4.2), mown('second', 6, { day: day(30) }), hay('c', 6, { day: day(30) })],
      ['a', 'b', 'c'],
    ],
    ['hay of another field', [mown('cut', 10), hay('a', 5), hay('b', 4.2, { fields: ['paseka'] })], []],
    [
      'hay of two fields that were mown at once',
      [mown('cut', 10, { fields: ['louka', 'paseka'] }), hay('a', 5), hay('b', 4.2, { fields: ['paseka'] })],
      ['a', 'b'],
    ],
    [
      'hay of which somebody has chosen a store',
      [mown('cut', 10), hay('a', 5), hay('b', 4.2, { store: 'untold' })],
      ['cut'],
    ],
    [
      'grain of which some was sold from the field, before its harvest is estimated',
      [grain('a', 25), reaped('cut', 60, { written: day(11) })],
      ['cut'],
    ],
    [
      'grain, of which not every load was written down',
      [reaped('cut', 80), grain('a', 20), grain('b', 30)],
      ['a', 'b'],
    ],
    ['grain beside its straw', [reaped('cut', 80), grain('a', 80), hay('b', 30, { goods: 'slama' })], ['a']],
    [
      'grain of which somebody has taken a little elsewhere',
      [reaped('cut', 80), grain('a', 20, { store: 'untold' })],
      [],
    ],
    [
      'grain that somebody wants there besides, as he has been told',
      [reaped('cut', 80), grain('a', 80, { store: 'told', written: day(11) })],
      [],
    ],
  ])('%s', (_, works, out) => {
    const giving = withLoads(works).flatMap(givingWay)
    // Sorted, since harvests are returned before loads and only the set of ids matters.
    expect(giving.map(({ _id }) => _id).sort()).toEqual(out)
  })
})
