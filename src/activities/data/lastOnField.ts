import { as, method, text } from '../../platform/data.ts'

/** The last work that was done on a field. */
export interface LastActivity {
  _id: string
  activity_type?: string | undefined
  from_date: Date
}

export const getLastActivityOfField = method('Orvana_Activities_GetLastForField', {
  args: [text()],
  may: ['map.view', 'fields.view', 'activities.view'],
  on: 'server',
  gives: as<LastActivity | null>(),
})
