import { as, method, record, text } from '../../platform/data.ts'

/** The last work that was done on a field. */
export interface LastActivity {
  _id: string
  activity_type: string
  from_date: Date
}

/** Questions that the map screen waits for at its start and at every click. */
export const getLastActivityOfField = method('Orvana_Activities_GetLastForField', {
  args: [text()],
  may: ['map.view', 'fields.view', 'activities.view'],
  on: 'server',
  gives: as<LastActivity | null>(),
})

export const getMachineList = method('Orvana_Machines_GetList', {
  args: [record({}).open().optional()],
  may: ['map.view', 'machines.view'],
  on: 'server',
  gives: as<{ label: string; value: string }[]>(),
})
