import { as, method, record } from '../../platform/data.ts'

/** The machines to choose from, by name. */
export const getMachineList = method('Orvana_Machines_GetList', {
  args: [record({}).open().optional()],
  may: ['map.view', 'machines.view'],
  on: 'server',
  gives: as<{ label: string; value: string }[]>(),
})
