import * as fc from 'fast-check'
import { type LifeOfArea, step } from '../../platform/testing.ts'
import { Machines, MachinesApi } from '../data/machines.ts'

const machines = () => Machines.find({ deleted: { $ne: true } }, { sort: { created: 1, _id: 1 } }).fetch()
const chosen = fc.nat(50)

export const life: LifeOfArea = {
  async begin(life) {
    for (const name of ['Zetor', 'Fendt'])
      await life.call(MachinesApi.submitMachine, { name, refueling_machine_pairing_key: `chip ${name}` })
  },

  steps: {
    'buy a machine': step({
      given: fc.constant(0),
      keeps: 'everything',
      async take(life) {
        const name = `Stroj ${machines().length}`
        await life.call(MachinesApi.submitMachine, { name, refueling_machine_pairing_key: `chip ${name}` })
        return name
      },
    }),
    'save a machine as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const machine = life.pick(machines(), chosen)
        if (!machine) return undefined
        const { _id, name, type, refueling_machine_pairing_key } = machine
        await life.call(MachinesApi.submitMachine, { _id, name, type, refueling_machine_pairing_key })
        return name
      },
    }),
    'sell a machine': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const machine = life.pick(machines(), chosen)
        if (!machine) return undefined
        await life.call(MachinesApi.removeMachine, { _id: machine._id })
        return machine.name
      },
    }),
  },
}
