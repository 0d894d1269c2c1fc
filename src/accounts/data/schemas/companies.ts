import { date, flag, free, list, record, text } from '../../../platform/data.ts'

const hidden = { hidden: true } as const
const device = record({ addr: text().hint({ placeholder: '00:AA:BB:CC:DD:EE' }) })

const enabled = flag().optional()

/** What each outside system needs to be told; the catalogue names them all. */
export const IntegrationsSchema = record({
  ekosoft: record({
    enabled,
    maintenance_enumeration: text().optional(),
    maintenance_enumeration_value: text().optional(),
  })
    .open()
    .optional(),
  evotech: record({
    enabled,
    branch_id: text().optional(),
    name: text().optional(),
    password: text().optional().secret(),
    petrol_station_id: text().optional(),
  })
    .open()
    .optional(),
  fuelomat: record({ enabled, id_partner: text().optional() }).open().optional(),
  /** The key is issued here and typed into the other system, so administrators read it. */
  myocto: record({ enabled, api_key: text().optional() }).open().optional(),
}).open()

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
    integrations: IntegrationsSchema.optional(),
    view_settings: free().optional(),
    refueling_settings: free().optional(),
  })
    .optional()
    .label('profile'),
})
