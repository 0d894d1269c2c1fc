/*
 * Checks which crop a field is named by when several stand on it, through the lookup for one field
 * and the map of current crops, which have to agree. The first test varies hectares and sowing
 * dates on a single field. The second builds one history through the server's methods, asks the
 * server for chosen days, then copies what the client was sent into the browser's mirror and asks
 * the same again. Its steps depend on their order, as groups have to exist before crops can be put
 * on them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { setSent, startMirror } from '../../platform/documents/browser/mirror.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { FieldCrops } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import { knowCrops } from './testing.ts'
import './index.ts'
import '../../eagri/server/index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const date = (day: string) => new Date(`${day}T00:00:00`)

const [RAPE, WHEAT, MUSTARD] = ['105', '106', '100']
// The field has 20 ha, and a crop without hectares counts as having all of it. So wheat outweighs
// 5 ha of barley sown later, while at 10 ha each the later sowing decides. Mustard on 5 ha still
// names the field, because the wheat under it was sown in autumn 2024, long before the day asked
// for, though its entry runs to the end of 2026.
test.each<[string, string, [crop: string, sown: string, covered_area?: number][]]>([
  ['most of it, though barley was sown later', 'wheat', [['wheat', '2025-09-20'], ['barley', '2025-09-28', 5]]], // prettier-ignore
  ['most of it, sown last', 'barley', [['wheat', '2025-09-20', 5], ['barley', '2025-09-28', 15]]], // prettier-ignore
  ['as much as the other, sown last', 'barley', [['wheat', '2025-09-20', 10], ['barley', '2025-09-28', 10]]], // prettier-ignore
  ['all of it, as the other, sown last', 'barley', [['wheat', '2025-09-20'], ['barley', '2025-09-28']]], // prettier-ignore
  ['a part of the stubble', MUSTARD, [[WHEAT, '2024-09-20'], [MUSTARD, '2025-08-10', 5]]], // prettier-ignore
  ['most of it between winter and spring', RAPE, [[RAPE, '2025-08-20'], ['barley', '2026-03-20', 5]]], // prettier-ignore
])('a field is named by the crop that has %s', async (_, named, crops) => {
  // The row's crops make up the name, so that rows do not share a farm.
  const jana = await server.person(`${crops.flat().join('')}@farma.cz`)
  asUser(jana.userId, () => {
    const land_area_id = Fields.insert({ name: 'Lán', size: 20, valid_from: date('2020-01-01') })
    for (const [crop_id, sown, covered_area] of crops)
      FieldCrops.insert({ land_area_id, crop_id, covered_area, valid_from: date(sown), valid_to: date('2026-12-31') })
    const day = date('2026-04-01')
    expect(FieldCrops.findOneByLandAreaIdWithGroups(land_area_id, day)?.crop_id).toBe(named)
    expect(FieldCrops.currentCrops(day).get(land_area_id)?.crop_id).toBe(named)
  })
})

test('the browser and the server name the same crop on every day', async () => {
  const jana = await server.person('jana@farma.cz')
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // Petr belongs to jana's company and may edit its fields, so his crop counts for her field;
  // karel has a farm of his own.
  const petr = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['fields.edit'] } })
  const karel = await server.person('karel@statek.cz')

  const id = await jana.call<string>('Orvana_Fields_CreateField', { name: 'Za humny', valid_from: date('2020-01-01') })
  const groups = ['Areál', 'Starý areál']
  for (const name of groups)
    await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', {
      name,
      land_areas: [{ land_area_id: id, covered_area: 1 }],
    })
  await jana.follow('Orvana_FieldsGroups_All')
  const [group, old] = groups.map(name => jana.all('Orvana.FieldsGroups').find(each => each.name === name)!._id)
  // somebody else's group may name the field, but says nothing about it
  asUser(karel.userId, () =>
    FieldsGroups.insert({ name: 'Cizí', land_areas: [{ land_area_id: id, covered_area: 1 }], covered_area: 1 }),
  )
  await karel.follow('Orvana_FieldsGroups_All')
  const foreign = karel.all('Orvana.FieldsGroups')[0]!._id

  knowCrops('wheat', "a colleague's barley", "the group's clover", 'open grass', "the old group's beet")
  knowCrops("a neighbour's hemp", 'much barley', 'some peas')
  // What is given as place comes last and can replace the dates, as the peas do to start at 14:00.
  // With a group the field's id is left out.
  const crop = (who: typeof jana, crop_id: string, from: string, to?: string, place: object = {}) =>
    who.call('Orvana_FieldCrops_SubmitFieldsCrop', {
      ...('land_areas_group_id' in place ? {} : { land_area_id: id }),
      crop_id,
      valid_from: date(from),
      ...(to && { valid_to: date(to) }),
      ...place,
    })
  await crop(jana, 'wheat', '2024-01-01', '2024-12-31')
  await crop(petr, "a colleague's barley", '2024-03-01', '2024-07-31')
  await crop(jana, "the group's clover", '2024-06-01', '2024-10-31', { land_areas_group_id: group })
  await crop(jana, 'open grass', '2024-06-01')
  await crop(jana, "the old group's beet", '2024-08-01', '2024-09-30', { land_areas_group_id: old })
  // The beet started later than the clover and would name the field on 15 August, were its group
  // still there.
  await jana.call('Orvana_FieldsGroups_RemoveFieldsGroup', { _id: old })
  await crop(jana, 'much barley', '2025-03-01', '2025-07-31', { covered_area: 11 })
  await crop(jana, 'some peas', '2025-03-01', '2025-08-31', {
    covered_area: 3,
    // sown after the barley
    valid_from: new Date('2025-03-01T14:00:00'),
  })
  // Open since August 2024, the hemp would win on several of the days below if a foreign group
  // counted.
  await crop(karel, "a neighbour's hemp", '2024-08-01', undefined, { land_areas_group_id: foreign })

  // On 1 June 2024 clover and grass start together, and the clover wins as it has an end. In April
  // 2025 the barley's 11 ha outweigh 3 ha of peas sown some hours later; once it is gone, the peas
  // name the field.
  const expected = {
    '2023-12-31': undefined,
    '2024-01-01': 'wheat',
    '2024-03-01': "a colleague's barley",
    '2024-06-01': "the group's clover", // of equal starts the one that ends
    '2024-08-15': "the group's clover",
    '2024-11-01': 'open grass',
    '2025-04-01': 'much barley', // though the peas stay longer
    '2025-08-15': 'some peas',
    '2030-01-01': 'open grass',
  }
  const days = Object.keys(expected)
  const onServer = await Promise.all(
    days.map(day => jana.call<{ fieldCrop?: { crop_id: string } }>('Orvana_Fields_GetById', id, date(day))),
  )
  expect(Object.fromEntries(days.map((day, i) => [day, onServer[i]!.fieldCrop?.crop_id]))).toEqual(expected)

  const together = await jana.call<unknown[]>('Orvana_Fields_GetByIds', [id], date('2024-08-15'))
  expect(together).toMatchObject([{ _id: id, fieldCrop: { crop_id: "the group's clover" } }])

  await jana.follow('Orvana_FieldCrops_FieldsAll')
  startMirror()
  // From here on the lookups read what jana's client received, so a document that was not sent to
  // her would show as a wrong crop.
  for (const [name, documents] of jana.documents)
    for (const [_id, fields] of documents) setSent(name, _id, () => ({ _id, ...fields }))
  setSent('users', jana.userId!, () => ({ _id: jana.userId!, companyId }))
  const inBrowser = asUser(jana.userId, () =>
    days.map(day => [
      FieldCrops.findOneByLandAreaIdWithGroups(id, date(day))?.crop_id,
      FieldCrops.currentCrops(date(day)).get(id)?.crop_id,
    ]),
  )
  expect(inBrowser).toEqual(Object.values(expected).map(name => [name, name]))
})
