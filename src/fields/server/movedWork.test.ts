/*
 * Checks on a test server how work is moved from one field to the registered field of its block,
 * and which answer the farmer gets. Fields and works are inserted straight into the collections,
 * and only the move goes through the server method. The cases build on one another within a single
 * test: later ones use blocks of their own, so that earlier fields don't become targets.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import '../../eagri/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import { testServer } from '../../platform/testing.ts'
import { Fields } from '../data/fields.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * Given to the younger field and to the former one alike, so that their land coincides entirely.
 */
const square = {
  type: 'Polygon' as const,
  coordinates: [
    [
      [15.6, 49.4],
      [15.603, 49.4],
      [15.603, 49.403],
      [15.6, 49.4],
    ],
  ],
}

test('work moves to the largest registered field of the same block, with its hectares', async () => {
  const jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  const owner = { user_id: jana.userId!, company_id: companyId }
  // A field counts as registered only with an IDPARCELA. CTVEREC is the same for all of them, so
  // ZKOD alone tells the blocks apart.
  const add = (name: string, size: number, ZKOD: string, IDPARCELA?: string) =>
    Fields.insert({
      ...owner,
      name,
      size,
      valid_from: new Date(2020, 0, 1),
      land_area: { ZKOD, CTVEREC: '660-1120' },
      ...(IDPARCELA && { parcel: { IDPARCELA } }),
    })
  const drawn = add('Nakreslené', 3, '7')
  const [small, large] = [add('Malé', 2, '7', '1'), add('Velké', 5, '7', '2')]
  // By far the largest, but on another block, so it must not attract the work.
  const elsewhere = add('Jinde', 50, '8', '3')
  const alone = add('Samo', 1, '9')
  const worked = (land_area_id: string, covered_area: number) => ({ land_area_id, covered_area })
  const work = Activities.insert({
    ...owner,
    activity_type: 'plowing',
    from_date: new Date(2025, 3, 1),
    to_date: new Date(2025, 3, 2),
    land_areas: [worked(drawn, 3), worked(large, 4), worked(small, 1)],
  })
  const move = (id: string) => jana.call('Orvana_Migrate_MoveActivitiesToBiggestEagri', id)

  expect(await move(alone)).toBe('fields.move.nowhere')
  expect(await move(elsewhere)).toBe('fields.move.nowhere')
  expect(await move(drawn)).toBe('fields.move.done')
  // The 3 ha join the 4 ha that the large field had in the same work, giving one entry of 7. The
  // total stays 8.
  expect(Activities.findOne(work)).toMatchObject({ land_areas: [worked(large, 7), worked(small, 1)], covered_area: 8 })
  // The first move left no work on this field.
  expect(await move(drawn)).toBe('fields.move.nothing')

  // what is planned for later stays where it is when the registered field has ended by then
  const part = add('Díl', 3, '10')
  const ended = add('Celé', 6, '10', '4')
  Fields.update(ended, { $set: { valid_to: new Date(2025, 5, 30) } })
  const plan = (from_date: Date, open = {}) =>
    Activities.insert({
      ...owner,
      activity_type: 'plowing',
      from_date,
      to_date: from_date,
      land_areas: [worked(part, 3)],
      ...open,
    })
  // September lies after the end on 30 June, so no registered field is there for it.
  const planned = plan(new Date(2025, 8, 1))
  expect(await move(part)).toBe('fields.move.nowhere')
  // Dated in May but still not done, so it counts as work of today, when the field has ended.
  const toDo = plan(new Date(2025, 4, 1), { planned: true, done: false })
  expect(await move(part)).toBe('fields.move.nowhere')
  const done = plan(new Date(2025, 4, 1))
  // One of three works can move, the one done in May.
  expect(await move(part)).toBe('fields.move.some')
  const fieldOf = (id: string) => Activities.findOne(id)?.land_areas?.[0]?.land_area_id
  expect([planned, toDo, done].map(fieldOf)).toEqual([part, part, ended])

  // work of autumn goes to the field of a block that began in spring, if nobody else had the land
  const outline = { polygon: square, valid_from: new Date(2025, 2, 1) }
  for (const [code, had, told] of [
    ['11', [], 'fields.move.done'],
    ['12', [{ polygon: square, valid_to: new Date(2025, 1, 28) }], 'fields.move.nowhere'],
  ] as const) {
    const typed = add('Psané', 6, code)
    const young = add('Z registru', 6, code, '5')
    Fields.update(young, { $set: outline })
    // Stands on block '13' and so is no target itself. It matters only because its outline shows
    // that somebody had the land until the end of February.
    for (const former of had) Fields.update(add('Dřívější', 6, '13'), { $set: former })
    plan(new Date(2024, 8, 10), { land_areas: [worked(typed, 6)] })
    expect(await move(typed)).toBe(told)
    // With no former field the young one is moved back to the day of the work; otherwise it keeps
    // 1 March and the work stays.
    const since = had.length ? outline.valid_from : new Date(2024, 8, 10)
    expect(Fields.findOne(young)?.valid_from).toEqual(since)
    // Out of the way before the next round, whose young field has the very same outline.
    Fields.update(young, { $set: { archived: new Date() } })
  }
  const karel = await server.person('karel@statek.cz')
  // For another person the field counts as not found, rather than as forbidden.
  await expect(karel.call('Orvana_Migrate_MoveActivitiesToBiggestEagri', drawn)).rejects.toMatchObject({ error: 404 })
})
