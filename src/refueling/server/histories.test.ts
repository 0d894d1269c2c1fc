/*
 * Plays random histories on a test farm and compares it after each step with a simple model of
 * what its works should say. The steps change the farm and, where people have said something new
 * about fuel, the model too. The check then works out the stations' shares anew from the stored
 * fillings and works, and remembers which works have one, because the next step depends on it. At
 * the end all pairing is undone, and each work must be back at what people said.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test } from 'vitest'
// in the server's order: those who follow the same work must not undo what was done before them
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import './index.ts'
import '../../stores/server/index.ts'
import '../../crops/server/index.ts'
import '../../reports/server/index.ts'
import { Activities } from '../../activities/data/activityRecords.ts'
import { REWRITTEN } from '../../activities/data/archiving.ts'
import { round } from '../../core/data/numbers.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { Machines } from '../../machines/data/machines.ts'
import type { Failure } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { ItemMoves } from '../../stores/data/itemMoves.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { isDiesel, Refueling } from '../data/refueling.ts'
import { refillsOf } from '../data/spreading.ts'
import type { Delivered } from './importing.ts'
import { at, filling, fillingFarm, type FillingFarm, fuelOf } from './testing.ts'

/**
 * One farm serves all the runs; `begin` empties the collections between them.
 */
let farm: FillingFarm
beforeAll(async () => (farm = await fillingFarm()))
afterAll(() => farm.server.close())

/** What people have last said of a work's fuel, and whether they have put a station right by it. */
interface Said {
  /**
   * Zero stands for no litres.
   */
  litres: number
  /**
   * If true, these litres are taken off the refill first and only the rest is shared among the
   * other works.
   */
  isCorrection: boolean
}

const KEYS = ['chip-1', 'chip-2', 'chip-3']
/**
 * Four picks in five are diesel, under two names that are never merged with each other; AdBlue
 * must not reach any work.
 */
const PRODUCTS = ['Motorová nafta', 'Diesel', 'Motorová nafta', 'Diesel', 'AdBlue']
/**
 * Minutes. Null leaves each filling by itself, and 1440 is the longest pause that grouping allows.
 */
const THRESHOLDS = [null, 90, 300, 1440]
/**
 * The remainder turns any natural number into a valid pick, so a step can be drawn as bare numbers
 * before the list is known. The list must not be empty.
 */
const chosen = <T>(list: readonly T[], n: number): T => list[n % list.length]!

/** A farm's fortnight in which anything may happen, told beside it in the simplest way. */
function begin() {
  for (const each of [Activities, Refueling, ItemMoves, Machines]) each.remove({})
  farm.mergeWithin(null)
  // One machine for each chip at first. The car shares its litres by distance where any is known.
  const machines = [farm.machine(KEYS[0]), farm.machine(KEYS[1]), farm.machine(KEYS[2], { type: 'car' })]
  const tank = asUser(farm.jana.userId, () =>
    StoreItems.insert({ name: 'Nafta', unit: 'l', type: 'fuel', store_id: 's' } as never),
  )
  const seed = asUser(farm.jana.userId, () =>
    StoreItems.insert({ name: 'Osivo', unit: 'kg', type: 'other', store_id: 's' } as never),
  )
  // Each work needs an entry here, also one that comes from a merge: the check reads them without
  // asking whether they exist.
  const said = new Map<string, Said>()
  /** Work that has litres of a station now. */
  let given = new Set<string>()
  // The last delivery of each transaction, so that a later step can send it again with a change.
  const sent = new Map<string, Delivered>()
  // Keeps times apart: `time(5)` as the third call gives 5.003, and `time(335)` as the fourth
  // gives 5.004.
  let moments = 0
  /** No two things happen at once. */
  const time = (n: number) => (n % 330) + ++moments / 1000

  const one = (n: number) => chosen([...said.keys()], n)
  // Writes straight to the collection, whereas `setFuel` goes through the method that people's
  // screens call.
  const set = (id: string, values: Record<string, unknown>) =>
    asUser(farm.jana.userId, () => Activities.update(id, { $set: values }))
  const send = (delivered: Delivered) => {
    sent.set(delivered.filling.id_trans, delivered)
    farm.take(delivered)
  }
  // Does nothing before the first delivery. The transaction keeps its id, so it replaces the
  // earlier one in `sent`.
  const resend = (n: number, change: (before: Delivered) => Delivered) =>
    sent.size && send(change(chosen([...sent.values()], n)))
  const setFuel = (_id: string, fuel: object) => farm.jana.call('Kelmora_Activities_SubmitFuel', { _id, ...fuel })
  const isArchived = (id: string) => !!Activities.findOne(id)!.archived
  // With b = 7 the work gets 1 + 7 = 8 litres, is a transport of 2000 metres and, as 7 is odd,
  // also uses seed. With b = 9 it has no fuel at all.
  function addWork(a: number, b: number): void {
    const litres = b % 3 ? 1 + (b % 40) : 0
    const more = { activity_type: b % 7 ? 'tilling' : 'transport', distance: (b % 5) * 1000 }
    const fuel = litres ? { fuel: { consumed: litres, unit: 'l' } } : {}
    // the warehouses write into the same work
    const inputs = b % 2 ? [{ id: 'a', input_type: 'other', dose: 5, dose_unit: 'kg', store_item_id: seed }] : []
    const id = farm.work(chosen(machines, b), time(a), a % 4, { ...more, ...fuel, inputs })
    said.set(id, { litres, isCorrection: false })
  }

  // Each step takes two numbers and reads its choices from them. One that changes what people say
  // must update `said` as well; the others leave it alone, and the check shows whether the farm
  // did too.
  const steps: Record<string, (a: number, b: number) => unknown> = {
    work: addWork,
    fill(a, b) {
      const litres = 20 + (a % 90) + (b % 100) / 100
      const more = { uk_device: chosen(KEYS, b), product_name: chosen(PRODUCTS, a) }
      send(filling(a % 25, time(b), litres, more))
    },
    cancel: a => resend(a, before => ({ ...before, cancelled: true })),
    // Only `filling` is passed on, so a transaction that was cancelled before is sent without that
    // mark.
    price: (a, b) => resend(a, before => ({ filling: { ...before.filling, trans_price_unit_tax: b } })),
    // The quantity may become 0; the check then leaves the filling out, and it ends no span of
    // work.
    litres: (a, b) => resend(a, before => ({ filling: { ...before.filling, trans_quantity: b % 120 } })),

    async type(a, b) {
      const id = one(a)
      if (isArchived(id)) return
      // no share of a filling has three decimals
      const litres = 1 + (b % 30) + 0.005
      await setFuel(id, { consumed: litres, unit: 'l' })
      // `given` still holds the state before this step. Litres typed over a station's share are a
      // correction, and typing again doesn't end that.
      said.set(id, { litres, isCorrection: said.get(id)!.isCorrection || given.has(id) })
    },
    // Clearing the litres also ends a correction, so the work may get a share again.
    async empty(a) {
      const id = one(a)
      if (isArchived(id)) return
      await setFuel(id, { consumed: null })
      said.set(id, { litres: 0, isCorrection: false })
    },
    async ownTank(a) {
      const id = one(a)
      if (isArchived(id)) return
      // the litres that are seen then are the tank's
      if (given.has(id)) said.set(id, { litres: fuelOf(id)!, isCorrection: false })
      // The share has to be read before this call, since a work that burns from the farm's own
      // tank no longer takes part in the stations' litres.
      await setFuel(id, { store_item_id: tank })
    },
    // The work leaves the tank and can share in refills again; what people said of its litres
    // stays.
    noTank: a => !isArchived(one(a)) && setFuel(one(a), { store_item_id: StoreItems.DO_NOT_USE_STORE }),
    async merge(a, b) {
      const ids = [one(a), one(b)]
      const works = ids.map(id => Activities.findOne(id)!)
      if (ids[0] === ids[1] || works.some(({ archived, fuel }) => archived || fuel?.store_item_id === tank)) return
      try {
        await farm.jana.call('Kelmora_Activities_MergeActivities', { ids })
      } catch (failure) {
        // litres would be burned twice, or by nobody, or a field would say what was done on another
        expect(['incorect_fuel', 'incorect_difference', 'incorect_days']).toContain((failure as Failure).error)
        return
      }
      // Rounding to nine places removes the noise of adding decimals, because the check compares
      // these litres exactly. The whole counts as a correction only if one part was one and
      // neither had a station's share.
      const parts = ids.map(id => said.get(id)!)
      said.set(Activities.findOne(ids[0])!.merged_to!, {
        litres: round(parts[0]!.litres + parts[1]!.litres, 9),
        isCorrection: parts.some(({ isCorrection }) => isCorrection) && !ids.some(id => given.has(id)),
      })
    },
    archive: a => !isArchived(one(a)) && farm.jana.call('Kelmora_Activities_ArchiveActivity', { id: one(a) }),
    async restore(a) {
      try {
        await farm.jana.call('Kelmora_Activities_ArchiveActivity', { id: one(a), returnFromArchive: true })
      } catch (failure) {
        // the whole says something else by now, and whoever is asked leaves it so
        expect((failure as Failure).error).toBe(REWRITTEN)
      }
    },
    // The end decides which refill a work belongs to, so a new `to_date` can carry it into another
    // span.
    move: (a, b) => set(one(a), { from_date: at(0), to_date: at(time(b)) }),
    handOver: (a, b) => set(one(a), { machine_id: chosen(machines, b) }),
    measure: (a, b) => set(one(a), { land_areas: [{ land_area_id: 'f1', covered_area: b % 5 }], distance: b * 100 }),
    propose: (a, b) => set(one(a), { is_not_confirmed: b % 2 === 0 }),

    // Two machines may end up with the same chip. The check doesn't foretell who gets the
    // fillings: it takes the machine stored on each.
    key: (a, b) => Machines.update(chosen(machines, a), { $set: { refueling_machine_pairing_key: chosen(KEYS, b) } }),
    noKey: a => Machines.update(chosen(machines, a), { $set: { refueling_machine_pairing_key: '' } }),
    kind: (a, b) => Machines.update(chosen(machines, a), { $set: { type: chosen(['car', 'tractor', 'truck'], b) } }),
    sell: (a, b) => Machines.update(chosen(machines, a), { $set: { deleted: b % 2 === 0 } }),
    reset(a) {
      const machine_id = chosen(machines, a)
      if (Machines.findOne(machine_id)!.deleted) return undefined
      return farm.jana.call('Orvana_Refueling_ResetMachineRefueling', { machine_id })
    },
    process: () => farm.jana.call('Orvana_Refueling_ProcessCompanyRefueling'),
    threshold: a => farm.mergeWithin(chosen(THRESHOLDS, a)),
  }

  /** Every litre of the stations is in the work that burned it, and all other work says what people have said. */
  function check(): void {
    // What each work should have, unrounded. Works with a correction get no entry and are compared
    // with `said` instead.
    const shares = new Map<string, number>()
    const works = Activities.find({}, { sort: { to_date: 1 } }).fetch()
    const minutes = farm.company().profile?.refueling_settings?.merge_transactions_threshold
    for (const machine of Machines.find({}).fetch()) {
      const drives = machine.type === 'car' || machine.type === 'truck'
      const filled = Refueling.find({ 'machine._id': machine._id }, { sort: { trans_date: 1 } })
        .fetch()
        .filter(each => isDiesel(each.product_name) && each.trans_quantity > 0)
      const refills = refillsOf(filled, minutes)
      // The first refill is skipped, as no earlier one marks where its work began. In the slice,
      // `i` therefore points at the refill before. With refills at 10, 50 and 90, the one at 50
      // covers works that end after 10 and up to 50 inclusive.
      refills.slice(1).forEach(({ litres, at: until }, i) => {
        const mine = works.filter(
          ({ machine_id, to_date, archived, is_not_confirmed, fuel, activity_type }) =>
            machine_id === machine._id &&
            to_date > refills[i]!.at &&
            to_date <= until &&
            !(archived || is_not_confirmed || fuel?.store_item_id === tank) &&
            (drives || activity_type !== 'transport'),
        )
        // Distance counts only for a car or a truck with some distance known; otherwise area
        // decides if there is any, and distance if there is none.
        const byArea =
          !(drives && mine.some(({ distance }) => distance)) && mine.some(work => computeActivityCompleteArea(work) > 0)
        const weight = (work: (typeof mine)[number]) =>
          byArea ? computeActivityCompleteArea(work) : (work.distance ?? 0)
        const burning = mine.filter(work => weight(work) > 0)
        const others = burning.filter(({ _id }) => !said.get(_id)!.isCorrection)
        const typed = burning
          .filter(work => !others.includes(work))
          .reduce((sum, { _id }) => sum + said.get(_id)!.litres, 0)
        // Of 100 litres with 30.005 typed, 69.995 remain; fields of 3 and 1 hectares then expect
        // 52.49625 and 17.49875. If more was typed than filled up, the others get 0.
        const rest = Math.max(0, litres - typed)
        const whole = others.reduce((sum, work) => sum + weight(work), 0)
        others.forEach(work => shares.set(work._id, (rest * weight(work)) / whole))
        const got = others.reduce((sum, { fuel }) => sum + (fuel?.consumed ?? 0), 0)
        // Shares are stored in hundredths while typed litres end in 0.005, so the total may be off
        // by half a hundredth.
        if (others.length) expect(Math.abs(got - rest)).toBeLessThan(0.006)
      })
    }
    for (const { _id, fuel } of works) {
      const share = shares.get(_id)
      const litres = fuel?.consumed ?? 0
      // A work without a share must show exactly what people said, also after it has lost one. A
      // single share has more room than the total, because one work takes up what rounding left
      // over from the others.
      if (share === undefined) expect(litres).toBe(said.get(_id)!.litres)
      else expect(Math.abs(litres - share)).toBeLessThan(0.2)
    }
    // Replaced only now, so that the next step sees who had a station's litres before it.
    given = new Set(shares.keys())
    const fromTank = works.filter(
      ({ archived, is_not_confirmed, fuel }) => !archived && !is_not_confirmed && fuel?.store_item_id === tank,
    )
    const booked = ItemMoves.find({ store_item_id: tank, archived: null }).fetch()
    const sum = (amounts: number[]) => amounts.reduce((all, each) => all + each, 0)
    // The tank's bookings that still stand must add up to the litres of the live works that burn
    // from it.
    expect(sum(booked.map(({ amount }) => amount))).toBeCloseTo(
      sum(fromTank.map(({ _id }) => said.get(_id)!.litres)),
      2,
    )
  }

  async function undo(): Promise<void> {
    // Sold machines are brought back too: a sold one would keep the fillings that its past work
    // has burned.
    for (const _id of machines) Machines.update(_id, { $set: { refueling_machine_pairing_key: null, deleted: false } })
    // The method answers once the work has its litres, so they can be compared right after it.
    await steps.process!(0, 0)
    for (const { _id, fuel } of Activities.find({}).fetch()) expect(fuel?.consumed ?? 0).toBe(said.get(_id)!.litres)
  }
  // Steps need works and fillings to pick from. The nine fillings give each chip three, at most
  // one of them AdBlue, so there are spans to share from the start.
  for (let i = 0; i < 12; i++) addWork(i * 29, i * 5 + 1)
  for (let i = 0; i < 9; i++) steps.fill!(i, i * 37)
  return { steps, check, undo }
}

/** What happens often stands here more than once. */
const kinds = [
  'work fill fill cancel price litres type type empty ownTank noTank merge merge archive restore',
  'move handOver measure propose key noKey kind sell reset process threshold',
].flatMap(line => line.split(' '))
const step = fc.tuple(fc.constantFrom(...kinds), fc.nat(1000), fc.nat(1000))

test('whatever happens in whatever order, no litre is lost or doubled, and what people say stays', async () => {
  await fc.assert(
    fc.asyncProperty(fc.array(step, { minLength: 10, maxLength: 40 }), async taken => {
      // A fresh start for each history, so that a failing one can be replayed and shortened by
      // itself.
      const { steps, check, undo } = begin()
      // Also fills `given`, which the first step may already read.
      check()
      for (const [kind, a, b] of taken) {
        await steps[kind]!(a, b)
        check()
      }
      await undo()
    }),
    { numRuns: 40 },
  )
}, 600_000)
