/*
 * Drives the real server through test clients to pin how a finished harvest becomes stock on a
 * crop's card. Crops are inserted directly for jana's fields in beforeAll; the tests then submit
 * activities and read the cards back through the public methods. The second test works as another
 * person, eva, so the amounts that the first test left on jana's cards don't count in it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { CropCards } from '../data/questions.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The field 'bare' is left out on purpose: it is the one where nobody knows what grew. On 'late'
  // rape ends on 15 July and mustard begins on the 16th, so the harvest on 20 July falls after the
  // change.
  const grow = (land_area_id: string, crop_id: string, crop_name: string, from: string, to: string) =>
    FieldCrops.insert({ land_area_id, crop_id, crop_name, valid_from: new Date(from), valid_to: new Date(to) } as never)
  asUser(jana.userId, () => {
    grow('sown', '5', 'Ječmen jarní', '2026-01-01T00:00:00', '2026-12-31T23:59:59')
    grow('late', '9', 'Řepka ozimá', '2025-08-20T00:00:00', '2026-07-15T23:59:59')
    grow('late', '7', 'Hořčice bílá', '2026-07-16T00:00:00', '2026-10-31T23:59:59')
  })
})
afterAll(() => server.close())

const day = new Date('2026-07-20T10:00:00')
/**
 * Each field gives 2 ha at 5 t/ha, so 10 t. What is in data replaces the defaults of
 * activity_data, and more those of the activity itself.
 */
const harvest = (fields: string[], data: object, more: object = {}) =>
  jana.call<{ _id: string }>('Kelmora_Activities_SubmitActivity', {
    activity_type: 'harvesting',
    from_date: day,
    to_date: day,
    done: true,
    land_areas: fields.map(land_area_id => ({ land_area_id, covered_area: 2 })),
    activity_data: { yield: 5, yield_unit: 't/ha', store_item_id: '0', ...data },
    ...more,
  })
const cards = async () =>
  (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})).map(
    ({ name, crop_id, current_amount }) => `${name} ${crop_id} ${current_amount} t`,
  )

test('a harvest gets the card of its crop, and none where nobody knows what it was', async () => {
  const refused = { reason: 'activities.harvest.unnamed' }
  await expect(harvest(['bare'], {})).rejects.toMatchObject(refused)
  // A plan may stay without a crop; the refusal comes once it is marked as done, and neither
  // attempt leaves a card behind.
  const { _id } = await harvest(['bare'], {}, { done: false })
  await expect(
    jana.call('Kelmora_Activities_SubmitActivity', { _id, done: true, before: { done: false } }),
  ).rejects.toMatchObject(refused)
  expect(await cards()).toEqual([])

  const wheat = { crop_id: '1', crop_name: 'Pšenice ozimá' }
  await harvest(['bare'], wheat)
  // A move states its amount outright, so wheat has 10 t from the harvest and 3 t from here, 13 t
  // in all.
  await harvest(['bare'], { ...wheat, amount: 3, unit: 't' }, { activity_type: 'moving' })
  // The bare field takes the crop of the one beside it: 2 fields of 10 t make 20 t of barley. The
  // next harvest adds 10 t to that, not to wheat, though wheat is what it names.
  await harvest(['bare', 'sown'], {})
  // what grows there is recorded since somebody has said something else
  await harvest(['sown'], wheat)
  // Mustard has stood there for four days, yet the 10 t go to rape, which ended five days before.
  await harvest(['late'], {})
  expect((await cards()).sort()).toEqual(['Ječmen jarní 5 30 t', 'Pšenice ozimá 1 13 t', 'Řepka ozimá 9 10 t'])
})

test('a crop without a card comes to the store that holds harvests, and unasked to no other', async () => {
  const eva = await server.person('eva@farma.cz')
  const theme = { color: '#FFFFFF', dark: false }
  const addStore = (name: string) => eva.call<string>('Orvana_Stores_SubmitStore', { name, theme })
  const addCard = (store_id: string, card: object) =>
    eva.call('Orvana_StoreItems_SubmitStoreItem', { store_id, name: 'Karta', unit: 't', ...card })
  const newCards = async () => {
    const { takesNew, newIn } = await eva.call<CropCards>('Orvana_Activities_GetCropCards')
    return [takesNew, newIn!.map(({ name }) => name).join()]
  }
  expect(await newCards()).toEqual([true, ''])
  const granary = await addStore('Sýpka')
  expect(await newCards()).toEqual([true, 'Sýpka'])
  const fertilizers = await addStore('Hnojiva')
  await addCard(fertilizers, { type: 'fertilizer', fertilizer_id: '7' })
  // With two stores and no crop card in either, nothing tells which one holds harvests, so
  // takesNew turns false. A crop card in the granary settles it again.
  expect(await newCards()).toEqual([false, 'Sýpka,Hnojiva'])
  await addCard(granary, { type: 'crop', crop_id: '105' })
  expect(await newCards()).toEqual([true, 'Sýpka,Hnojiva'])

  // Somebody else's store, which eva may not fill: her harvest that names it has to end in her own
  // granary.
  const neighbours = await jana.call<string>('Orvana_Stores_SubmitStore', { name: 'Cizí', theme })
  // what waited for a signal names the store that was chosen then
  const chosen = [undefined, neighbours, fertilizers]
  for (const [i, new_in] of chosen.entries())
    await eva.call('Kelmora_Activities_SubmitActivity', {
      activity_type: 'harvesting',
      from_date: day,
      to_date: day,
      done: true,
      land_areas: [{ land_area_id: 'bare', covered_area: 2 }],
      activity_data: {
        yield: 3.5,
        yield_unit: 't/ha',
        store_item_id: '0',
        crop_id: `${i}`,
        crop_name: 'Řepka',
        new_in,
      },
    })
  const found = await eva.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {})
  const storesOf = chosen.map((_, i) => found.find(({ crop_id }) => crop_id === `${i}`)?.store_id)
  // In the order of chosen: no store named, a stranger's store named, and her own store of
  // fertilizers named, which is respected though it holds no crops.
  expect(storesOf).toEqual([granary, granary, fertilizers])
  // 2 ha at 3.5 t/ha.
  expect(found.find(({ crop_id }) => crop_id === '0')?.current_amount).toBe(7)
})
