import { date, flag, list, number, record, text } from '../../../platform/data.ts'
import { staysSmall } from './profiles.ts'

const hidden = { hidden: true } as const
const device = record({ addr: text().hint({ placeholder: '00:AA:BB:CC:DD:EE' }) })

const enabled = flag().optional()
/** Without it the system isn't reached, so a connection needs it. */
const told = () =>
  text()
    .max(200)
    .requiredWhen<{ enabled?: boolean }>(system => !!system.enabled)

/** What each outside system needs to be told; the catalogue names them all. */
export const SystemSchemas = {
  ekosoft: record({
    enabled,
    maintenance_enumeration: text()
      .optional()
      .label('packages.ui-users.components.IntegrationEkosoftForm.labels.maintenance_enumeration'),
    maintenance_enumeration_value: text()
      .optional()
      .label('packages.ui-users.components.IntegrationEkosoftForm.labels.maintenance_enumeration_value'),
  }),
  evotech: record({
    enabled,
    branch_id: told().label('packages.ui-users.components.IntegrationEvotechForm.labels.branch_id'),
    name: told().label('packages.ui-users.components.IntegrationEvotechForm.labels.name'),
    password: told().label('packages.ui-users.components.IntegrationEvotechForm.labels.password').secret(),
    petrol_station_id: told().label('packages.ui-users.components.IntegrationEvotechForm.labels.petrol_station_id'),
  }),
  fuelomat: record({
    enabled,
    id_partner: told().label('packages.ui-users.components.IntegrationFuelomatForm.labels.id_partner'),
  }),
  copernicus: record({
    enabled,
    client_id: told().label('accounts.copernicus.id'),
    password: told().label('accounts.copernicus.secret').secret(),
  }),
  /** Its key is issued here, and only the key's hash is kept. */
  myocto: record({ enabled }),
}

const IntegrationsSchema = record({
  ekosoft: SystemSchemas.ekosoft.open().optional(),
  evotech: SystemSchemas.evotech.open().optional(),
  fuelomat: SystemSchemas.fuelomat.open().optional(),
  copernicus: SystemSchemas.copernicus.open().optional(),
  myocto: SystemSchemas.myocto.optional(),
}).open()

/** What somebody changes of them: whether a connection lacks anything is told by what stands there afterwards. */
export const IntegrationChangesSchema = record({
  ekosoft: SystemSchemas.ekosoft.partial().open().optional(),
  evotech: SystemSchemas.evotech.partial().open().optional(),
  fuelomat: SystemSchemas.fuelomat.partial().open().optional(),
  copernicus: SystemSchemas.copernicus.partial().open().optional(),
  myocto: SystemSchemas.myocto.optional(),
}).open()

export const ViewSettingsSchema = record({
  show_only_mapped_activity_types: flag()
    .optional()
    .label('packages.ui-users.pages.ViewSettingsPage.showOnlyMappedActivityTypes'),
}).open()

export const RefuelingSettingsSchema = record({
  /** Minutes between two fillings that still count as one; null keeps them apart. */
  merge_transactions_threshold: number()
    .check(minutes => minutes >= 1 || 'common.validations.greaterThanZero')
    .optional()
    .label('packages.ui-users.components.FormRefuelingSettings.labels.merge_transactions_threshold'),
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
    view_settings: ViewSettingsSchema.optional(),
    refueling_settings: RefuelingSettingsSchema.optional(),
  })
    .check(staysSmall)
    .optional()
    .label('profile'),
})
