/*
 * Plays one long scenario against a test server whose portal is replaced by a sample. One person
 * imports land from the registry, a second one in the same company cuts a field in two, both sow
 * crops, and then the import runs again. Each waits for what the other did to arrive through the
 * subscriptions before going on. The last comparisons require that the repeated import leaves
 * fields and crops as the two had made them.
 */
import type { Polygon, Position } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import type { CompanyItem } from '../data/portal/companiesApi.ts'
import { hectares, oturf, TurfHelpers } from '../../core/data/geometry/index.ts'
import { startJobs, stopJobs } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import '../../eagri/server/index.ts'
import { thePortal } from './portal/connection.ts'
import { samplePortal } from './portal/samplePortal.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  // The sample takes the portal's place before the server and its jobs start, so that no job can
  // ask another portal first.
  thePortal.use(samplePortal(0))
  server = await testServer()
  startJobs()
})
afterAll(async () => {
  stopJobs()
  await server.close()
})

/** From corner to corner of the box around a field, and well past both. */
function across(polygon: Polygon): Position[] {
  // The index picks both the axis and the end: 0 and 1 take the smallest first and second
  // coordinate, 2 and 3 the largest. Reading the outer ring is enough, as holes lie within it.
  const [west, south, east, north] = [0, 1, 0, 1].map((axis, i) =>
    (i < 2 ? Math.min : Math.max)(...polygon.coordinates[0]!.map(position => position[axis]!)),
  ) as [number, number, number, number]
  return [
    [west - 0.001, south - 0.001],
    [east + 0.001, north + 0.001],
  ]
}

test('what two people make of the village stands when it comes from the registry again', async () => {
  const jana = await server.person('jana@vesnice.cz')
  await jana.follow('me')
  const { companyId } = jana.all('users')[0]!
  const rights = { companyId, roles: { [companyId as string]: ['fields.view', 'fields.edit', 'crops.edit'] } }
  const petr = await server.person('petr@vesnice.cz', rights)
  await petr.follow('Orvana_Fields_All')
  await petr.follow('Orvana_FieldsGroups_All')
  const fields = () => petr.all('Orvana.Fields') as unknown as (Field & { polygon: Polygon })[]

  const eagri = { username: 'jana', password: 'tajny-klic', subjectId: '1000120011' }
  const saved = await jana.call<{ companies: CompanyItem[] }>('Orvana_User_SaveEagriAccount', { name: 'Farma', eagri })
  // Resolves once the counters are gone from jana's profile, which stands here for the end of the
  // update.
  const update = async () => {
    await jana.call('Orvana_Onboarding_StartEagriUpdate', { _id: saved.companies[0]!._id })
    await jana.until(() => !(jana.all('users')[0]!.profile as { counters?: object }).counters)
  }
  await update()
  // Comparing with the database makes sure that petr's subscription has caught up before the
  // fields are counted.
  await petr.until(() => fields().length > 20 && fields().length === Fields.find({}).count())
  const imported = fields().length
  for (const { size, land_area, polygon } of fields()) {
    expect(size).toBe(Number(land_area!.VYMERA))
    // Two digits allow a difference below 0.005 ha between the outline and the registry's area.
    expect(hectares(polygon)).toBeCloseTo(size!, 2)
  }

  // The cut is made with a plain polygon, so fields of several parts are passed over.
  const [whole, neighbour] = fields().filter(({ polygon }) => polygon.type === 'Polygon')
  const parts = TurfHelpers.splitPolygon(whole!.polygon, { type: 'LineString', coordinates: across(whole!.polygon) })!
  const halves = await petr.call<Field[]>('Orvana_Fields_CreateNewFieldsFromPolygons', whole!._id, parts)
  // the cut itself is 20 cm wide
  const joined = hectares(oturf.unionAll(halves.map(half => half.polygon!)))
  expect(halves.reduce((sum, half) => sum + half.size!, 0)).toBeCloseTo(joined, 3)
  // 0.03 ha is 300 square metres, which a cut 20 cm wide would take only along 1,500 metres.
  expect(whole!.size! - joined).toBeLessThan(0.03)

  const year = new Date().getFullYear()
  const members = [halves[0]!, neighbour!].map(({ _id, size }) => ({ land_area_id: _id, covered_area: size }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'U vody', land_areas: members })
  await petr.until(() => petr.all('Orvana.FieldsGroups').length === 1)
  const group = petr.all('Orvana.FieldsGroups')[0]!
  const [valid_from, valid_to] = [new Date(year, 0, 1), new Date(year, 11, 31)]
  // Both sow at the same time: jana the group, which holds the first half and the neighbour, petr
  // the second half alone.
  await Promise.all([
    jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { land_areas_group_id: group._id, crop_id: '105', valid_from }),
    petr.call('Orvana_FieldCrops_SubmitFieldsCrop', {
      land_area_id: halves[1]!._id,
      crop_id: '260',
      valid_from,
      valid_to,
    }),
  ])
  // The field that was cut stays among the published ones, so the halves come on top of the
  // imported count.
  await petr.until(() => fields().length === imported + halves.length)
  const edited = fields()
  const cropsOf = async (id: string) => {
    const asked = { fieldId: id, fromDate: valid_from, toDate: valid_to }
    const crops = await petr.call<{ crop_id: string }[]>('Orvana_FieldCrops_GetFieldCrops', asked)
    return crops.map(crop => crop.crop_id)
  }
  const grown = () => Promise.all([...halves, neighbour!].map(({ _id }) => cropsOf(_id)))
  const before = await grown()
  // In the order of grown: first half 105 through the group, second half 260, neighbour 105
  // through the group. Crops that came with the import may stand beside them.
  expect(before).toEqual(['105', '260', '105'].map(crop => expect.arrayContaining([crop]) as string[]))

  await update()
  expect(fields()).toEqual(edited)
  expect(await grown()).toEqual(before)
})
