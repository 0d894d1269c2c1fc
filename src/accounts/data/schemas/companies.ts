import { date, free, list, record, text } from '../../../platform/data.ts'

const hidden = { hidden: true } as const
const device = record({ addr: text().hint({ placeholder: '00:AA:BB:CC:DD:EE' }) })

/** A farm as an account of the service; its registration details stand in its owner's profile. */
export const CompaniesSchema = record({
  _id: text().optional().hint(hidden),
  user_id: text().optional().hint(hidden),
  name: text().optional(),
  created: date().label('created'),
  last_update: date().label('last update'),
  devices: record({ implements: list(device).optional(), users: list(device).optional() }).optional(),
  note: text().optional().label('note').hint({ rows: 3 }),
  profile: record({
    integrations: free<Record<string, { enabled?: boolean } & Record<string, unknown>>>().optional(),
    view_settings: free().optional(),
    refueling_settings: free().optional(),
  })
    .optional()
    .label('profile'),
})
