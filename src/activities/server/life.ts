import * as fc from 'fast-check'
import { type Field, Fields } from '../../fields/data/fields.ts'
import type { Failure } from '../../platform/data.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity, ActivitiesApi, type ActivityDraft } from '../data/activities.ts'
import { REWRITTEN } from '../data/archiving.ts'

const HOUR = 3_600_000
const works = () => Activities.find({ archived: null }, { sort: { from_date: 1, _id: 1 } }).fetch()
const fieldsOn = (day: Date): Field[] =>
  Fields.find({ archived: null, valid_from: { $lte: day } }, { sort: { created: 1, name: 1, _id: 1 } })
    .fetch()
    .filter(({ valid_to }) => !valid_to || valid_to > day)
const cardOf = (name: string) => StoreItems.findOne({ archived: null, name })?._id ?? '-1'

const chosen = fc.nat(50)
const daysAgo = fc.integer({ min: 1, max: 420 })

/** What each kind of work uses, brings in, and says of itself. */
const kinds: Record<string, (amount: number) => ActivityDraft> = {
  tilling: () => ({}),
  fertilizing: amount => ({
    inputs: [
      { input_type: 'fertilizer', input_id: 'u3005', input_name: 'Močovina 46', store_item_id: cardOf('Močovina') },
    ].map(input => ({ ...input, dose: amount * 50, dose_unit: 'kg/ha' })),
  }),
  spraying: amount => ({
    inputs: [
      {
        input_type: 'protection',
        input_id: 'u5021',
        input_name: 'Nikosulfuron 40 OD',
        store_item_id: cardOf('Nikosulfuron'),
        dose: amount / 2,
        dose_unit: 'l/ha',
        protection: { targetOrganism: amount % 2 ? 'ježatka' : 'pýr', is_efficient: true },
      },
    ],
  }),
  harvesting: amount => ({
    activity_data: { yield: amount, yield_unit: 't/ha', crop_id: '105', store_item_id: cardOf('Pšenice ozimá') },
  }),
}

type Work = Record<'chosen' | 'fields' | 'daysAgo' | 'amount' | 'hours' | 'fuel' | 'price', number> & { kind: string }
const work: fc.Arbitrary<Work> = fc.record({
  kind: fc.constantFrom(...Object.keys(kinds)),
  chosen,
  fields: fc.constantFrom(1, 1, 2),
  daysAgo,
  amount: fc.integer({ min: 1, max: 8 }),
  hours: fc.integer({ min: 1, max: 9 }),
  fuel: fc.constantFrom(0, 10),
  price: fc.constantFrom(0, 0, 500),
})

const send = async (life: Life, given: ActivityDraft) => life.call(ActivitiesApi.submitActivity, given)
async function archive(life: Life, id: string, returnFromArchive: boolean): Promise<void> {
  const asked = { id, returnFromArchive }
  await life.call(ActivitiesApi.archiveActivity, asked).catch((failure: Failure) => {
    if (failure.error !== REWRITTEN) throw failure
    return life.call(ActivitiesApi.archiveActivity, { ...asked, known: failure.details as string })
  })
}
const named = ({ activity_type, from_date }: Activity) => `${activity_type} of ${from_date.toLocaleString('cs')}`

async function writeDown(life: Life, { kind, chosen, fields, daysAgo, amount, hours, fuel, price }: Work) {
  const from_date = new Date(life.day(-daysAgo).getTime() + 7 * HOUR)
  const there = fieldsOn(from_date)
  const land = [...new Set(Array.from({ length: fields }, (_, i) => life.pick(there, chosen + i)!))]
  await send(life, {
    activity_type: kind,
    from_date,
    to_date: new Date(from_date.getTime() + hours * HOUR),
    driver_id: life.farmer.userId,
    land_areas: land.map(({ _id, size }) => ({ land_area_id: _id, covered_area: size })),
    ...(fuel && { fuel: { consumed: fuel, unit: 'l/ha', store_item_id: cardOf('Nafta') } }),
    ...(price && { price }),
    ...kinds[kind]!(amount),
  })
  return `${kind} on ${land.map(field => field.name).join(' and ')}, ${daysAgo} days ago, ${amount}, ${fuel} l/ha`
}

/** Another work that may have been a piece of this one. */
const pieceBeside = (life: Life, one: Activity | undefined, number: number) =>
  life.pick(
    works().filter(
      other =>
        other._id !== one?._id &&
        other.activity_type === one?.activity_type &&
        other.from_date.getFullYear() === one?.from_date.getFullYear(),
    ),
    number,
  )

export const life: LifeOfArea = {
  after: ['eagri', 'fields', 'stores'],
  async begin(life) {
    const work = { fields: 1, amount: 4, hours: 3, fuel: 10, price: 0 }
    for (const kind of ['fertilizing', 'spraying'])
      for (const chosen of [0, 1]) await writeDown(life, { ...work, kind, chosen, daysAgo: 300 + chosen })
  },

  steps: {
    work: step({
      given: work,
      weight: 6,
      take: writeDown,
    }),
    'save work as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const one = life.pick(works(), chosen)
        if (!one) return undefined
        await send(life, (await life.call(ActivitiesApi.getActivity, { _id: one._id }))!)
        return named(one)
      },
    }),
    'merge and undo': step({
      given: fc.record({ chosen, next: fc.integer({ min: 1, max: 5 }) }),
      keeps: 'everything',
      async take(life, { chosen, next }) {
        const one = life.pick(works(), chosen)
        const other = pieceBeside(life, one, next)
        if (!one || !other) return undefined
        await life.call(ActivitiesApi.mergeActivities, { ids: [one._id, other._id] })
        await archive(life, one._id, true)
        return `${named(one)} and ${named(other)}`
      },
    }),
    'archive and restore': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const one = life.pick(works(), chosen)
        if (!one) return undefined
        await archive(life, one._id, false)
        await archive(life, one._id, true)
        return named(one)
      },
    }),
    'choose another kind and the former one again': step({
      given: fc.record({ chosen, kind: fc.constantFrom('tilling', 'stalling', 'cutting', 'transport') }),
      keeps: 'everything',
      async take(life, { chosen, kind }) {
        const one = life.pick(works(), chosen)
        if (!one || one.activity_type === kind) return undefined
        for (const activityType of [kind, one.activity_type!])
          await life.call(ActivitiesApi.changeActivityType, { id: one._id, activityType })
        return `${named(one)}: ${kind}`
      },
    }),
    merge: step({
      given: fc.record({ chosen, next: fc.integer({ min: 1, max: 5 }) }),
      keeps: ['stores: stocks', 'crops: costs', 'reports: what each field was given'],
      async take(life, { chosen, next }) {
        const one = life.pick(works(), chosen)
        const other = pieceBeside(life, one, next)
        if (!one || !other) return undefined
        await life.call(ActivitiesApi.mergeActivities, { ids: [one._id, other._id] })
        return `${named(one)} and ${named(other)}`
      },
    }),
  },
}
