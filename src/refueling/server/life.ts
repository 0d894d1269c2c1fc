import * as fc from 'fast-check'
import { Companies } from '../../accounts/data/companies.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities } from '../../activities/data/activities.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { type Machine, Machines, MachinesApi } from '../../machines/data/machines.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { Refueling, RefuelingApi } from '../data/refueling.ts'
import { type Delivered, takeFillings } from './importing.ts'

const chosen = fc.nat(50)
const fillings = () => Refueling.find({}, { sort: { trans_date: 1, id_trans: 1 } }).fetch()
/** Those that a station knows. */
const machines = () =>
  Machines.find(
    { deleted: { $ne: true }, refueling_machine_pairing_key: { $ne: null } },
    { sort: { created: 1, _id: 1 } },
  ).fetch()

/** As the station's system tells of it. */
const deliver = (life: Life, filling: Delivered['filling'], cancelled = false) =>
  takeFillings(Companies.findOne(Users.findOne(life.farmer.userId)!.companyId)!, 'fuelomat', [{ filling, cancelled }])

const fillUp = (life: Life, machine: Machine, litres: number, daysAgo: number) =>
  deliver(life, {
    id_trans: String(fillings().length),
    uk_device: machine.refueling_machine_pairing_key!,
    trans_date: new Date(life.day(-daysAgo).getTime() + 72_000_000),
    trans_quantity: litres,
    product_name: 'Nafta',
    trans_price_unit_tax: 36,
    trans_price_total_tax: 36 * litres,
  })

export const life: LifeOfArea = {
  after: ['machines'],
  /** What a machine did before its first filling gets no share of any. */
  begin(life) {
    for (const machine of machines()) fillUp(life, machine, 100, 430)
    return Promise.resolve()
  },

  steps: {
    'fill up at a station': step({
      given: fc.record({ chosen, litres: fc.integer({ min: 5, max: 30 }), daysAgo: fc.integer({ min: 0, max: 420 }) }),
      weight: 3,
      keeps: [
        'stores: stocks',
        'people: hours and pay',
        'reports: what each field was given',
        'reports: nitrogen a hectare',
      ],
      async take(life, { chosen, litres, daysAgo }) {
        const machine = life.pick(machines(), chosen)
        if (!machine) return undefined
        fillUp(life, machine, litres * 10, daysAgo)
        return Promise.resolve(`${litres * 10} l into ${machine.name}, ${daysAgo} days ago`)
      },
    }),
    'a filling is taken back, and told again': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const filling = life.pick(fillings(), chosen)
        if (!filling) return undefined
        deliver(life, filling, true)
        deliver(life, filling)
        return Promise.resolve(`${filling.trans_quantity} l`)
      },
    }),
    'a station corrects its litres': step({
      given: fc.record({ chosen, times: fc.constantFrom(0.5, 2) }),
      keeps: [
        'stores: stocks',
        'people: hours and pay',
        'reports: what each field was given',
        'reports: nitrogen a hectare',
      ],
      async take(life, { chosen, times }) {
        const filling = life.pick(fillings(), chosen)
        if (!filling) return undefined
        deliver(life, { ...filling, trans_quantity: filling.trans_quantity * times })
        return Promise.resolve(`${filling.trans_quantity} l, times ${times}`)
      },
    }),
    'the key of a machine is given to another one by mistake': step({
      given: fc.record({ chosen, next: fc.integer({ min: 1, max: 3 }) }),
      keeps: 'everything',
      async take(life, { chosen, next }) {
        const all = machines()
        const [one, other] = [chosen, chosen + next].map(number => life.pick(all, number))
        if (!one || !other || one === other) return undefined
        const [key = '', former = ''] = [one, other].map(machine => machine.refueling_machine_pairing_key)
        const [from, to] = [one._id, other._id]
        await life.call(RefuelingApi.moveKey, { from, to, key, before: { from: key, to: former } })
        await life.call(RefuelingApi.moveKey, { from: to, to: from, key, before: { from: key } })
        await life.call(MachinesApi.submitMachine, { _id: to, refueling_machine_pairing_key: former })
        return `${one.name} and ${other.name}`
      },
    }),
  },

  laws: {
    async 'what a station has filled up is burned once'() {
      for (const { trans_quantity, activities = [], fuel_distribution_error } of fillings()) {
        if (fuel_distribution_error || !activities.length) continue
        const burned = activities.reduce((sum, { _id }) => sum + (Fuel.getFuelTaken(Activities.findOne(_id)) ?? 0), 0)
        // litres that somebody has typed stay as they are, and the others share the rest
        const typed = activities.filter(({ litres }) => litres === undefined).length
        const isLess = burned < trans_quantity - 0.05 && typed < activities.length
        if (isLess || (burned > trans_quantity + 0.05 && !typed))
          throw new Error(`${trans_quantity} l were filled up, ${burned} l burned`)
      }
      await Promise.resolve()
    },
  },
}
