/*
 * Submits one group of fields several times under a clock set by hand, and checks which earlier
 * member lists stay in its `former`. Every row signs in a person, draws fields, submits all lists
 * but the last, may enter a crop or a new field, then submits the last one. The steps rely on that
 * order, as the clock moves on after each of them.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import '../../eagri/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import '../server/index.ts'
import { FieldCrops } from './fieldCrops.ts'
import { Fields } from './fields.ts'
import { FieldsGroups } from './fieldsGroups.ts'
import { membersOn } from './groupRecords.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(async () => {
  vi.useRealTimers()
  await server.close()
})

type Hectares = Record<string, number>
/**
 * Months count from zero, so this runs from 20 September 2025 to 5 August 2026. It begins long
 * before the edits, so only the moment of its entry can make the list between them count.
 */
const lastSeason = { valid_from: new Date(2025, 8, 20), valid_to: new Date(2026, 7, 5) }

// In the first row 9 is kept when 8 replaces it; 8 and 7 then pass within minutes on the same
// field, so neither is added. In the last row B is in no kept list and not in the new one, so the
// list with B has to stay.
test.each<[string, Hectares[], { minutes?: number; crop?: boolean; drawn?: boolean }, Hectares[]]>([
  ['put right within the day', [{ A: 9 }, { A: 8 }, { A: 7 }, { A: 6 }], {}, [{ A: 9 }]],
  ['changed on other days', [{ A: 9 }, { A: 8 }, { A: 7 }], { minutes: 1440 }, [{ A: 9 }, { A: 8 }]],
  ['with a crop of last year entered between', [{ A: 9 }, { A: 8 }, { A: 7 }], { crop: true }, [{ A: 9 }, { A: 8 }]],
  ['joined by a field that began between', [{ A: 9 }, { A: 8 }, { A: 8, C: 5 }], { drawn: true }, [{ A: 9 }, { A: 8 }]],
  ['that had a field for a moment', [{ A: 9 }, { A: 9, B: 9 }, { A: 9 }], {}, [{ A: 9 }, { A: 9, B: 9 }]],
])('a group %s keeps the lists that something is looked for in', async (name, lists, between, kept) => {
  vi.setSystemTime(new Date(2026, 9, 10, 8))
  // The address differs from row to row, so no row meets the fields or groups of another.
  const eva = await server.person(`eva${lists.length}${Object.keys(between).join('')}${kept.length}@farma.cz`)
  const as = <R>(work: () => R) => asUser(eva.userId, work)
  const fields: Record<string, string> = {}
  const draw = (called: string, valid_from: Date) => {
    fields[called] = as(() => Fields.insert({ name: called, size: 10, valid_from }))
  }
  for (const called of ['A', 'B']) draw(called, new Date(2020, 0, 1))
  const group = () => as(() => FieldsGroups.findOne({ name }))
  const submit = (hectares: Hectares) => {
    const land_areas = Object.entries(hectares).map(([called, covered_area]) => ({
      land_area_id: fields[called],
      covered_area,
    }))
    const _id = group()?._id
    return eva.call('Orvana_FieldsGroups_SubmitFieldsGroup', { ...(_id && { _id }), name, land_areas })
  }
  const later = () => vi.setSystemTime(Date.now() + (between.minutes ?? 5) * 60_000)
  // This shortens `lists`, so `lists.at(-1)` further down is the last but one of the row.
  const last = lists.pop()!
  for (const hectares of lists) {
    await submit(hectares)
    later()
  }
  const { _id: land_areas_group_id } = group()!
  if (between.crop) as(() => FieldCrops.insert({ crop_id: 'wheat', land_areas_group_id, ...lastSeason }))
  if (between.drawn) draw('C', new Date())
  // Taken before the clock moves on, so it falls while the last but one list still held.
  const then = new Date()
  later()
  await submit(last)

  const nameOf = (id: string) => Object.keys(fields).find(called => fields[called] === id)!
  const shown = (members: { land_area_id: string; covered_area?: number | undefined }[]) =>
    Object.fromEntries(members.map(member => [nameOf(member.land_area_id), member.covered_area]))
  expect(group()!.former!.map(({ land_areas }) => shown(land_areas))).toEqual(kept)
  expect(shown(group()!.land_areas)).toEqual(last)
  if (between.crop || between.drawn) expect(shown(membersOn(group()!, then))).toEqual(lists.at(-1))
})
