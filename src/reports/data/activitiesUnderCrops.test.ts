/*
 * Plays how placeWorks moves works from a former field to the crops of its successors, on grounds
 * built by hand. placeWorks returns nothing: it fills the bare and works arrays of the grounds,
 * and the tests then read how much of each work is left there. Whatever way a work takes, its
 * parts must add up to the whole.
 */
import { expect, test } from 'vitest'
import type { Activity } from '../../activities/data/activities.ts'
import { type Day, localInstant } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { type Ground, placeWorks, countsHere } from './activitiesUnderCrops.ts'
import type { Growing, Stand } from './whoseWork.ts'

const MAY: Day = '2026-05-01'

function groundOf(name: string, size: number, valid_from: Day, maizeUntil?: Day): Ground {
  const field = { _id: name, size, valid_from: localInstant(valid_from) } as Field
  const stands = maizeUntil ? [maizeOn(field, maizeUntil)] : []
  return { field, stands, works: [], goes: [], became: [], endsLater: false, bare: [] }
}

/** Maize on all of a field, from May until its harvest. */
function maizeOn(field: Field, reaped: Day): Stand {
  const crop = { _id: `maize on ${field._id}`, crop_id: '433', valid_from: localInstant(MAY) } as FieldCrop
  // Empty next and former make this maize begin and end on its own field, so works reach it
  // through bare land and not through an earlier crop. As it is no plan, its works stay under it
  // at the end.
  const known = {
    again: [],
    reaped: [],
    former: [],
    next: new Map(),
    neverOn: new Set<string>(),
    deletedFrom: new Map(),
    isPlan: false,
  }
  const growing: Growing = { ...known, crop, field, sown: MAY, share: 1, stands: [] }
  const harvest = { from: MAY, to: reaped }
  const stand = { growing, harvest, groundFreeFrom: reaped, reapedFrom: reaped, takenOn: [reaped], works: [] }
  // Growing and stand point to each other, so the stand can be added only once both exist.
  growing.stands.push(stand)
  return stand
}

/**
 * Done before the parts begin in May, so it names Lán alone and can reach them only through what
 * Lán became.
 */
const fertilising = {
  _id: 'fertilising',
  activity_type: 'fertilizing',
  from_date: localInstant('2026-03-20', '08:00'),
  land_areas: [{ land_area_id: 'Lán', covered_area: 10 }],
} as Activity

test.each<[sown: string, upper: Day | undefined, lower: Day | undefined, expected: string[]]>([
  ['both parts', '2026-09-20', '2026-09-25', ['6 ha: maize on Horní', '4 ha: maize on Dolní']],
  ['the larger part alone', '2026-09-20', undefined, ['4 ha: Lán', '6 ha: maize on Horní']],
  ['neither', undefined, undefined, ['10 ha: Lán']],
])('10 ha are fertilised in March and divided in May, and maize is sown on %s', (_, upper, lower, expected) => {
  const whole = groundOf('Lán', 10, '2015-01-01')
  const parts = [groundOf('Horní', 6, MAY, upper), groundOf('Dolní', 4, MAY, lower)]
  // Horní gets 0.6 of Lán and Dolní 0.4; taken 1 says that each part consists of nothing but land
  // from Lán.
  const became = parts.map(({ field }) => ({ from: whole.field, to: field, given: field.size! / 10, taken: 1 }))
  const grounds = [{ ...whole, works: [fertilising], became }, ...parts]
  placeWorks(grounds, () => new Map())

  // The work covered 10 ha, so a share of 0.6 reads as 6 ha. Without countsHere, Lán would still
  // be listed with 0 ha after both parts took theirs.
  const hectares = grounds.flatMap(({ field, bare, stands }) => [
    ...bare.filter(countsHere).map(({ left }) => `${left * 10} ha: ${field._id}`),
    ...stands.flatMap(({ growing, works }) => works.map(({ left }) => `${left * 10} ha: ${growing.crop._id}`)),
  ])
  expect(hectares).toEqual(expected)
})

test.each([9, 9.3, 9.6, 9.8, 10])(
  'each of %d ha stands in the books once where a strip beside the maize is bare',
  worked => {
    const ground = groundOf('Lán', 10, '2015-01-01', '2026-09-20')
    const [stand] = ground.stands
    // Maize on 9.4 of 10 ha leaves 0.6 ha bare, and the hectares worked lie on either side of
    // that.
    stand!.growing.share = 0.94
    const land_areas = [{ land_area_id: 'Lán', covered_area: worked }]
    const work = { ...fertilising, from_date: localInstant('2026-06-01'), land_areas }
    // The copy shares its bare and stands arrays with ground, so the results can be read from
    // there.
    placeWorks([{ ...ground, works: [work] }], () => new Map())
    expect([...stand!.works, ...ground.bare].reduce((sum, { left }) => sum + left, 0)).toBeCloseTo(1)
  },
)
