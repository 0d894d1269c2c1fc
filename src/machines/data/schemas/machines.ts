import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, type Doc, flag, free, list, number, record, smallerThan, text, whole } from '../../../platform/data.ts'
import { MachinesTypes } from '../tables/machinesTypes.ts'
import { TrackerHistory } from './trackerHistory.ts'

const { _id, user_id, company_id, created } = SchemaDefs.base()
/** Whose a machine or implement is. One that was sold is marked `deleted`: record books go on naming it. */
export const owner = () => ({
  _id,
  user_id,
  company_id: company_id.label('Společnost'),
  created,
  deleted: flag().optional(),
})

/** Colours are written into pages and pictures, so nothing but a colour may stand there. */
const colour = () => text().pattern(/^#[0-9a-f]{6}$/i)
const MONTH = 31 * 86_400
const seconds = (usual: number) => whole().min(0).max(MONTH).default(usual)

export const attributes = () => free().check(smallerThan(20_000, 'machines.attributes.tooLarge')).optional()
/** A slip of the pen in the year would hide the inspection, or write the machine off in the Middle Ages. */
export const dayOfMachine = () => date().min(new Date('1900-01-01')).max(new Date('2200-01-01'))
const crowns = () => number().min(0).max(1e10)
const coefficient = () => number().min(0).max(1000)
const litres = () => number().min(0).max(10_000)

export const GuardSchema = record({
  active: flag().optional(),
  items: list(
    record({
      /** Times of day in UTC, by the clock that held when the window was added. */
      from: text()
        .pattern(/^\d\d:\d\d$/)
        .optional(),
      to: text()
        .pattern(/^\d\d:\d\d$/)
        .optional(),
      /** Weekdays on which the window begins; 0 is Sunday. */
      days: list(whole().min(0).max(6)).max(7).default([]),
      created: date(),
    }).open(),
  )
    .max(50)
    .default([]),
}).open()

type Window = Doc<typeof GuardSchema>['items'][number]
export const hasHours = ({ from, to, days }: Window): boolean => !!from && !!to && days.length > 0

/** As somebody sets it: what is switched on without any hours would guard nothing. */
export const GuardChange = GuardSchema.check(
  ({ active, items }) => !active || items.some(hasHours) || 'machines.guard.noHours',
).check(smallerThan(20_000, 'machines.attributes.tooLarge'))

/** Thresholds of the signal by which drivers and implements are recognised. */
export const BluetoothSchema = record({
  last_update: date().optional(),
  user_threshold: number().optional(),
  user_thresholds: free<Record<string, number>>().optional(),
  implement_threshold: number().optional(),
  implement_thresholds: free<Record<string, number>>().optional(),
})

export const AmortizationSchema = record({
  purchase_date: dayOfMachine().optional().label('Datum nákupu'),
  purchase_price: crowns().optional().label('Pořizovací cena'),
  depreciation_type: text().optional().label('Typ odpisování'),
  first_year_coefficient: coefficient().optional().label('Koeficient v prvním roce'),
  next_year_coefficient: coefficient().optional().label('Koeficient v dalších letech'),
  increased_coefficient: coefficient().optional().label('Koeficient zvýšené vstupní ceny'),
  valorization_date: dayOfMachine().optional().label('Datum technického zhodnocení'),
  valorization_price: crowns().optional().label('Cena zhodnocení'),
  depreciation: list(record({ year: whole(), price: number() }).label('Odpis'))
    .max(100)
    .optional()
    .label('Odpisy'),
})

export const MachinesSchema = record({
  ...owner(),
  last_update: date()
    .optional()
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  name: text().max(200).label('Název'),
  type: text().allowed(Object.values(MachinesTypes.TYPE)).default(MachinesTypes.TYPE.TRACTOR),
  registration: text().max(30).optional().label('SPZ'),
  /** The GPS unit in the machine; an empty text when there is none. */
  tracker_id: text().max(100).default('').label('Orvana GPS ID'),
  tracker_history: TrackerHistory.optional(),
  note: text().optional().label('Poznámka').hint({ rows: 3 }),
  company_branch_id: text().optional().label('Podnik'),
  department_id: text().optional().label('Středisko'),
  order: number().optional(),
  theme: record({ color: colour().optional(), dark: flag().optional() }).optional(),
  custom_attributes: attributes(),

  /** Litres per 100 km on the road. */
  transport_fuel_consumption: litres().optional().label('Spotřeba jízdy (l/100km)'),
  /** Litres per hectare with an implement. */
  m_implements: list(
    record({
      implement_id: text().label('Agregace'),
      consumption: litres().label('Spotřeba (l/ha)'),
    }),
  )
    .max(500)
    .optional(),
  /** Litres per hectare of a kind of work, and its working width where no implement gives one. */
  fuel_cons: list(
    record({
      activity_type: text().label('Typ aktivity'),
      consumption: litres().label('Spotřeba (l/ha)'),
      aggregation_width: number().min(0).max(1000).label('Šířka agregace (m)'),
    }),
  )
    .max(500)
    .optional(),
  amortization: AmortizationSchema.optional().label('Amortizace'),
  inspection_due_date: dayOfMachine().optional().label('Příští technická kontrola'),
  refueling_machine_pairing_key: text().max(100).optional().label('Tankování - párování stroje'),

  default_implement_id: text().optional().label('Pevná agregace'),
  default_implement_type: text().optional().label('Způsob detekce'),
  default_driver_id: text().optional().label('Řidič'),
  default_driver_type: text().optional().label('Způsob detekce řidiče'),
  /** The machine's own Bluetooth chip. */
  device_id: text().max(100).optional().label('ID čipu').hint({ placeholder: '00:AA:BB:CC:DD:EE' }),
  bte: BluetoothSchema.optional(),

  // What turns the unit's records into rides and work.
  enable_activities: flag().default(true).label('Vytvářet automaticky aktivity z GPS záznamu'),
  only_transports: flag().default(false).label('Vytvářet automaticky pouze jízdy'),
  scout_min_activity_time: seconds(600).label('Min. čas nové aktivity'),
  scout_min_transport_time: seconds(120).label('Min. čas nového přesunu'),
  new_activity_break_time: seconds(1200).label('Čas přestávky aktivity na parcele'),
  new_track_break_time: seconds(180).label('Čas přestávky jízdy'),
  /** Percent. */
  scout_completed_threshold: number().min(0).max(100).default(95).label('Rozsah úplného dokončení (%)'),
  /** Hours of silence after which the unit counts as lost. */
  show_notice_offline_time: number().min(0).default(72).label('Čas upozornění offline'),

  guard: GuardSchema.optional().label('Hlídání stroje'),
  outdoor_parking: flag().optional().label('Venkovní parkování'),

  /** Colours of a track: from each speed in km/h on. */
  speed_categories: list(record({ speed: number(), color: colour() }).open())
    .max(50)
    .check(smallerThan(20_000, 'machines.attributes.tooLarge'))
    .optional(),
  /** Screen pixels between two arrows along a track. */
  track_arrow_spacing: number().min(0).optional(),
})

/** What a save of a machine may hold; what it leaves out stays as it is, and null empties. */
export const MachineChange = MachinesSchema.pick(
  '_id',
  'user_id',
  'registration',
  'note',
  'tracker_id',
  'device_id',
  'type',
  'outdoor_parking',
  'scout_min_activity_time',
  'scout_min_transport_time',
  'scout_completed_threshold',
  'new_activity_break_time',
  'new_track_break_time',
  'show_notice_offline_time',
  'default_implement_id',
  'default_implement_type',
  'default_driver_id',
  'default_driver_type',
  'enable_activities',
  'only_transports',
  'inspection_due_date',
  'guard',
  'custom_attributes',
  'company_branch_id',
  'department_id',
  'refueling_machine_pairing_key',
  'speed_categories',
  'track_arrow_spacing',
  'theme',
)
  .partial()
  .extend({
    name: MachinesSchema.fields.name.requiredWhen(({ _id }: { _id?: string }) => !_id),
    guard: GuardChange.optional().label('Hlídání stroje'),
  })

/** The machine's costs: norms and depreciation. */
export const MachineCosts = MachinesSchema.pick(
  '_id',
  'fuel_cons',
  'm_implements',
  'amortization',
  'transport_fuel_consumption',
).partial()
