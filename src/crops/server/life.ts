/*
 * Gives the generated life of a farm its crop part: steps that change the crop plan and undo the
 * change, figures told by year, and laws that must hold whatever was done before. The figures and
 * the first two laws all go through economicsOf, which gathers the answers of several APIs and
 * prices the works from them. Both steps declare that they keep everything, so each has to undo
 * its own change before it returns.
 */
import * as fc from 'fast-check'
import { HourlyPricesApi } from '../../accounts/data/hourlyPrices.ts'
import { ActivitiesApi } from '../../activities/data/activities.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { AttendanceApi } from '../../people/data/attendance.ts'
import { type Life, type LifeOfArea, type Period, step } from '../../platform/testing.ts'
import { CropsOfWorksApi } from '../../reports/data/cropsOfWorks.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { inEconomics } from '../../stores/data/standing.ts'
import { ItemMovesApi } from '../../stores/data/itemMovesApi.ts'
import { StoreItemsApi } from '../../stores/data/storeItemsApi.ts'
import { CropPlanApi } from '../data/cropPlan.ts'
import { priceWork } from '../data/economics/activityCosts.ts'
import { restOf, salesByCrop, worksByCrop } from '../data/economics/cropRows.ts'
import { EconomicsApi } from '../data/economics/economicsApi.ts'
import { hourlyRates, wagesOf } from '../data/economics/labour.ts'
import { cropsOnLand, onItsLand } from '../data/economics/land.ts'
import { worksOf } from '../data/economics/works.ts'
import { asSeen } from '../data/edits.ts'
import { seasonPeriod } from '../data/season.ts'

/** What each crop and all the rest cost in a period, from the same answers as the page of the economics. */
async function economicsOf(life: Life, period: { dateFrom: Date; dateTo: Date }) {
  // None of these answers needs another, so they are asked for at once. worksOf is handed a
  // function instead of an answer and makes its own calls through it.
  const [{ works, beside }, crops, moves, cards, rates, sold] = await Promise.all([
    worksOf(period, each => life.call(ActivitiesApi.findByDates, each)),
    life.call(CropsOfWorksApi.getCropsOfWorks, period),
    life.call(EconomicsApi.getPricedMoves, period),
    life.call(StoreItemsApi.getStoreItems, { removed: true }),
    life.call(HourlyPricesApi.getPricesByDate, period),
    life.call(ItemMovesApi.getSales, period),
  ])
  // One move may carry several prices, and their sum is its cost: prices of 100 and 250 make 350.
  const prices = new Map(moves.map(move => [move._id, move.prices.reduce((sum, { price }) => sum + price, 0)]))
  const cropOfCard = (id: string) => cards.find(({ _id }) => _id === id)?.crop_id ?? null
  // Wages are worked out over both lists together, although only the first is priced below.
  const wages = wagesOf([...works, ...beside], hourlyRates(rates))
  const priced = works.map(work =>
    priceWork(onItsLand(work), {
      wages,
      cropsOf: cropsOnLand(crops),
      priceOfMove: id => prices.get(id) ?? 0,
      // No machine and no insurance is supplied to the pricing, so the totals told and checked
      // below are without them.
      machineById: () => undefined,
      insuranceOf: () => 0,
    }),
  )
  const sales = salesByCrop(sold, cropOfCard)
  // A crop that sold nothing still needs a sales record, so it gets an empty one with a price of
  // zero.
  const rows = worksByCrop(priced, id => sales.get(id) ?? { price: 0, items: [] })
  return { priced, rows, rest: restOf(priced, sales, rows) }
}

/**
 * Keeps just the calendar years that lie wholly within the period, in local time. From March 2025
 * to the last millisecond of 2027 that is 2026 and 2027; a period that ends at midnight on 31
 * December loses that year.
 */
const years = ({ from, to }: Period) =>
  [2024, 2025, 2026, 2027, 2028]
    .map(year => ({ dateFrom: new Date(year, 0, 1), dateTo: new Date(year, 11, 31, 23, 59, 59, 999) }))
    .filter(({ dateFrom, dateTo }) => dateFrom >= from && dateTo <= to)

const chosen = fc.nat(50)
/**
 * The _id settles ties of time and name, so the order is fixed and a number picks the same field
 * as long as the fields stay the same.
 */
const fields = () => Fields.find({ archived: null, valid_to: null }, { sort: { created: 1, name: 1, _id: 1 } }).fetch()
/**
 * Both lists are made from the same crops in the same order, and the answer is read by that order
 * too: entry i belongs to crop i.
 */
const remove = (life: Life, crops: readonly FieldCrop[]) =>
  life.call(
    CropPlanApi.remove,
    crops.map(({ _id }) => _id),
    crops.map(asSeen),
  )

export const life: LifeOfArea = {
  steps: {
    'plan a season and delete that again': step({
      given: fc.record({ chosen, next: fc.integer({ min: 1, max: 3 }), year: fc.constantFrom(2026, 2027) }),
      keeps: 'everything',
      async take(life, { chosen, next, year }) {
        // A number that picks no field adds nothing, and two numbers that land on the same field
        // count once, so there may be two ids, one or none.
        const ids = new Set([chosen, chosen + next].flatMap(number => life.pick(fields(), number)?._id ?? []))
        const { from: valid_from, to: valid_to } = seasonPeriod(year)
        // Noted before the save, because the new crops are recognised below as those on the chosen
        // fields that were not there yet.
        const had = FieldCrops.find({}).map(({ _id }) => _id)
        const planned = [...ids].map(land_area_id => ({ land_area_id, crop_id: '433', valid_from, valid_to }))
        await life.call(CropPlanApi.save, planned)
        const made = FieldCrops.find({ _id: { $nin: had }, land_area_id: { $in: [...ids] } }).fetch()
        // Nothing was planned, so there is nothing to delete and nothing to tell.
        if (!made.length) return undefined
        await remove(life, made)
        return `${made.length} fields for ${year}`
      },
    }),
    'delete the crops of a season and put them back': step({
      given: fc.record({ chosen, next: fc.integer({ min: 1, max: 3 }), year: fc.constantFrom(2025, 2026, 2027) }),
      keeps: 'everything',
      async take(life, { chosen, next, year }) {
        const ids = new Set([chosen, chosen + next].flatMap(number => life.pick(fields(), number)?._id ?? []))
        const grown = (await life.call(CropPlanApi.ofSeason, [...ids], year)).map(({ fieldCrop }) => fieldCrop)
        // Crops without a land area of their own are left out and are not deleted here.
        const own = grown.filter(({ land_area_id }) => land_area_id)
        if (!own.length) return undefined
        const refused = await remove(life, own)
        // Null means that the crop was deleted, and only those are put back. They return in
        // reverse, the last deleted first.
        const gone = own.filter((_, i) => refused[i] === null).reverse()
        const left = await life.call(
          CropPlanApi.putBack,
          gone.map(({ _id }) => _id),
        )
        // A crop that cannot return would break the promise to keep everything, so any reason
        // other than null fails the step.
        const why = left.find(reason => reason !== null)
        if (why) throw new Error(`Not put back: ${why}`)
        return `${gone.map(({ crop_name }) => crop_name).join(' and ')} of ${year}`
      },
    }),
  },

  figures: {
    async economics(life, period) {
      const told: Record<string, string[]> = {}
      for (const year of years(period)) {
        const { rows, rest } = await economicsOf(life, year)
        const costs = [...rows.values()].map(({ name, costs }) => `${name} ${costs.toFixed()} Kč`)
        // Sorted by text, so that the order of the rows makes no difference to the figures; the
        // rest is added after the sort and stays last.
        told[year.dateFrom.getFullYear()] = [...costs.sort(), `all else ${rest.costs.toFixed()} Kč`]
      }
      return told
    },
    /** Whatever bears them. */
    async costs(life, period) {
      const costs: Record<string, string> = {}
      for (const year of years(period)) {
        const { priced } = await economicsOf(life, year)
        costs[year.dateFrom.getFullYear()] = priced.reduce((sum, work) => sum + work.total_price, 0).toFixed()
      }
      return costs
    },
  },

  laws: {
    async 'crops and all else cost what was paid for what was used'(life) {
      const year = { dateFrom: new Date(2025, 0, 1), dateTo: new Date(2026, 11, 31, 23, 59, 59, 999) }
      const { priced, rows, rest } = await economicsOf(life, year)
      // The sum starts from the rest, so costs borne by no crop are counted too.
      const borne = [...rows.values()].reduce((sum, { costs }) => sum + costs, rest.costs)
      const paid = priced.reduce((sum, work) => sum + work.total_price, 0)
      // One crown of difference is allowed for rounding. The period here is two years taken as
      // one, 2025 and 2026.
      if (Math.abs(borne - paid) > 1) throw new Error(`${borne.toFixed()} Kč are borne, ${paid.toFixed()} Kč were paid`)
    },
    async 'work costs what its people are paid'(life) {
      const [from, to] = [new Date(2024, 0, 1), new Date(2028, 11, 31, 23, 59, 59, 999)]
      // each year by itself, as a page shows it
      const priced = []
      for (const year of years({ from, to })) priced.push(...(await economicsOf(life, year)).priced)
      const attended = await life.call(AttendanceApi.getWorkedHours, { from, to })
      const sum = (of: readonly number[]) => of.reduce((total, each) => total + each, 0)
      // An attendance without pay counts as zero, so it adds nothing to the side that the work is
      // compared with.
      const [costs, pay] = [sum(priced.map(work => work.user_price)), sum(attended.map(({ pay = 0 }) => pay))]
      // hours are rounded for each day, or for each work
      if (Math.abs(costs - pay) > 5 * priced.length) throw new Error(`Work costs ${costs} Kč, and ${pay} Kč were paid`)
    },
    async 'what is used up costs no more than the dearest that was bought'(life) {
      const period = { dateFrom: new Date(2024, 0, 1), dateTo: life.day(900) }
      // Goods that came by transfer are left out, as they were not bought by coming to another
      // store.
      const bought = ItemMoves.find({ direction: 1, type: { $ne: 'transfer_in' }, $and: [inEconomics] }).fetch()
      const dearest = Math.max(...bought.map(({ unit_price = 0 }) => unit_price))
      for (const { _id, prices } of await life.call(EconomicsApi.getPricedMoves, period)) {
        const { amount } = ItemMoves.findOne(_id)!
        const cost = prices.reduce((sum, { price }) => sum + price, 0)
        // With 3 units used and 9,000 Kč as the dearest price, up to 27,001 Kč passes; the one
        // crown is for rounding.
        if (cost > amount * dearest + 1) throw new Error(`${amount} cost ${cost} Kč, at ${dearest} Kč at most`)
      }
    },
  },
}
