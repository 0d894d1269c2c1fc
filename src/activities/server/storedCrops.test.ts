/*
 * Tells random harvests of grass and cartings of its hay to a test server twice and compares the
 * stock. One farm hears just the works that last, in their final form; the other also hears wrong
 * amounts, corrections and deletions. Both must end alike, so whatever the server settles between
 * two works has to be undone or redone when one of them changes. Each farm has its own field and
 * names, since both live in one store.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../fields/server/index.ts'
import '../../stores/server/index.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { StoreItem } from '../../stores/data/storeItems.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let store_id: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  store_id = await jana.call('Orvana_Stores_SubmitStore', { name: 'Seník', theme: { color: '#FFFFFF', dark: false } })
})
afterAll(() => server.close())

const RYEGRASS = '321'
interface Told {
  tonnes: number
  day: number
  isUntold: boolean
}
/**
 * A point on a made-up time line. Only the order of these numbers matters, no real time passes.
 */
const moment = fc.nat(1000)
/**
 * Repeated values come up more often: half of the works fall on day 10, and a third are untold.
 */
const told = (isLoad: boolean, ...tonnes: number[]) =>
  fc.record({
    isLoad: fc.constant(isLoad),
    work: fc.record({
      tonnes: fc.constantFrom(...tonnes),
      day: fc.constantFrom<number>(10, 10, 12, 28),
      isUntold: fc.constantFrom(false, false, true),
    }),
    arrives: moment,
    /** So much later. */
    corrected: fc.option(moment),
    deleted: fc.option(moment, { freq: 2 }),
  })
const harvests = fc.array(told(false, 10, 6), { minLength: 1, maxLength: 2 })
const loads = fc.array(told(true, 5, 4.2, 10), { minLength: 1, maxLength: 4 })

const hay = (isLoad: boolean, tonnes: number, day: number, arrives: number) => ({
  isLoad,
  work: { tonnes, day, isUntold: false },
  arrives,
  corrected: null,
  deleted: null,
})
/** Hay of the second cut is heard of before its harvest, and taken for more of the first. */
const SECOND_CUT_LATE: [ReturnType<typeof hay>[], ReturnType<typeof hay>[]] = [
  [hay(false, 10, 10, 1), hay(false, 6, 28, 4)],
  [hay(true, 10, 10, 2), hay(true, 6, 28, 3)],
]

/**
 * Makes names unique across runs. The space before the number matters: " 1" isn't the end of
 * "Tráva 11", so farms can't pick up each other's cards.
 */
let farms = 0
/** Grass that was mown on one field, and hay that was carted away from there. */
async function farm() {
  const own = ` ${++farms}`
  const card = await jana.call<string>('Orvana_StoreItems_SubmitStoreItem', {
    store_id,
    name: `Tráva${own}`,
    type: 'crop',
    unit: 't',
    crop_id: RYEGRASS,
  })
  // The harvest names the farm's card, while a load asks for a new one by product name, so the two
  // meet by field and day and not by card.
  const dataOf = ({ tonnes, isUntold }: Told, isLoad: boolean) => ({
    ...(isLoad ? { amount: tonnes, unit: 't', product_name: `Seno${own}` } : { yield: tonnes, yield_unit: 't' }),
    store_item_id: isLoad ? '0' : card,
    store_filled_in: !isUntold,
  })
  return {
    async write(work: Told, isLoad: boolean): Promise<string> {
      // Months count from 0, so 5 is June.
      const from_date = new Date(2026, 5, work.day, 18)
      const { _id } = await jana.call<{ _id: string }>('Kelmora_Activities_SubmitActivity', {
        activity_type: isLoad ? 'moving' : 'harvesting',
        from_date,
        to_date: from_date,
        done: true,
        land_areas: [{ land_area_id: `louka${own}`, covered_area: 5 }],
        activity_data: dataOf(work, isLoad),
      })
      return _id
    },
    /** From a phone that knows nothing of what the server has made of it. */
    correct: (_id: string, before: Told, now: Told, isLoad: boolean) =>
      jana.call('Kelmora_Activities_SubmitActivity', {
        _id,
        activity_data: dataOf(now, isLoad),
        before: { activity_data: dataOf(before, isLoad) },
      }),
    delete: (id: string) => jana.call('Kelmora_Activities_ArchiveActivity', { id }),
    // Cards at zero are left out, as a deleted work may leave an empty one behind. The farm's
    // number is cut off so that two farms can be compared.
    stock: async () =>
      (await jana.call<StoreItem[]>('Orvana_StoreItems_GetStoreItems', {}))
        .filter(({ name, current_amount }) => name?.endsWith(own) && current_amount)
        .map(({ name, current_amount }) => [name!.slice(0, -own.length), current_amount])
        .sort(),
  }
}

test('hay and its harvest that are corrected, and others deleted, leave the same stock as if nothing else had been told', async () => {
  await fc.assert(
    fc.asyncProperty(harvests, loads, async (harvested, carted) => {
      const works = [...harvested, ...carted]
      const inOrder = await farm()
      for (const { work, isLoad, deleted } of works.toSorted((one, other) => one.arrives - other.arrives))
        if (deleted === null) await inOrder.write(work, isLoad)

      const shuffled = await farm()
      const steps: [moment: number, step: () => Promise<unknown>][] = []
      for (const { work, isLoad, arrives, corrected, deleted } of works) {
        // A work that is corrected later starts with one tonne too many, such as 11 for 10, and
        // the correction brings it to the final amount.
        const first = corrected === null ? work : { ...work, tonnes: work.tonnes + 1 }
        // Filled by the first step; the later ones read it when they run, so they mustn't run
        // before it.
        let id = ''
        steps.push([arrives, async () => (id = await shuffled.write(first, isLoad))])
        if (corrected !== null) steps.push([arrives + corrected, () => shuffled.correct(id, first, work, isLoad)])
        // Offsets may be 0, and then the steps share a moment. The sort is stable, so they keep
        // the order in which they were pushed: written, corrected, deleted.
        if (deleted !== null) steps.push([arrives + (corrected ?? 0) + deleted, () => shuffled.delete(id)])
      }
      for (const [, step] of steps.sort(([one], [other]) => one - other)) await step()
      expect(await shuffled.stock()).toEqual(await inOrder.stock())
    }),
    { numRuns: 40, examples: [SECOND_CUT_LATE] },
  )
})
