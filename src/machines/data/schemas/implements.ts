/*
 * Sets the shape of a stored implement, derives from it what a save may send, and lists implements
 * with their usual kind of work and width. `ImplementChange` takes its fields from
 * `MImplementsSchema`, so limits and labels are written once and hold for both. Its steps depend
 * on their order: `partial` makes the picked fields optional, then `extend` adds `name` and
 * `activity_type`, which stay required as long as there is no `_id`. An edit may therefore send a
 * single field.
 */
import { date, flag, number, record, text } from '../../../platform/data.ts'
import { ScoutModes } from '../tables/scoutModes.ts'
import { attributes, dayOfMachine, owner } from './machines.ts'
import { TrackerHistory } from './trackerHistory.ts'

/**
 * A field added here can't be saved through `ImplementChange` until it is named in the `pick`
 * there as well. `owner`, `attributes` and `dayOfMachine` are shared with machines, so a change to
 * one of them reaches both collections. An inspection, for example, must fall between 1900 and
 * 2200 in either. The defaults differ, though: `enable_activities` starts as false for an
 * implement and as true for a machine.
 */
export const MImplementsSchema = record({
  ...owner(),
  last_update: date()
    .optional()
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  name: text().max(200).label('Název agregace').hint({ placeholder: 'Např: Lis kulaté Pottinger' }),
  registration: text().max(30).optional().label('SPZ'),
  /** Address of the Bluetooth chip, in capitals; an empty text when there is none. */
  tracker_id: text().max(100).default('').label('Orvana ID - adresa čipu').hint({ placeholder: '00:AB:CD:EF:FE:FF' }),
  tracker_history: TrackerHistory.optional(),
  note: text().optional().label('Poznámka').hint({ rows: 3 }),
  /** Metres that are worked in one pass. */
  width: number().min(0).max(100).optional().label('Šířka (m)'),
  volume: number().min(0).max(1e6).optional().label('Objem (m3)'),
  load_weight: number().min(0).max(1e6).optional().label('Náklad (kg)'),
  activity_type: text().label('Typ aktivity'),
  enable_activities: flag().default(false).label('Vytvářet automaticky aktivity z GPS záznamu'),
  inspection_due_date: dayOfMachine().optional().label('Příští technická kontrola'),
  scout_mode: text().allowed(ScoutModes.ALL_MODES).optional().label('Režim autodetekce'),
  custom_attributes: attributes(),
  order: number().optional(),
})

/** What a save of an implement may hold; what it leaves out stays as it is, and null empties. */
export const ImplementChange = MImplementsSchema.pick(
  '_id',
  'user_id',
  'registration',
  'note',
  'tracker_id',
  'width',
  'load_weight',
  'enable_activities',
  'inspection_due_date',
  'scout_mode',
  'custom_attributes',
)
  .partial()
  .extend({
    name: MImplementsSchema.fields.name.requiredWhen(({ _id }: { _id?: string }) => !_id),
    activity_type: MImplementsSchema.fields.activity_type.requiredWhen(({ _id }: { _id?: string }) => !_id),
  })

/** Implements that most farms have. "Pluh" stands twice, for two depths. */
export const defaultImplements = [
  { name: 'Secí stroj', activity_type: 'planting', width: 3 },
  { name: 'Sazečka', activity_type: 'planting', width: 2 },
  { name: 'Postřikovač', activity_type: 'spraying', width: 20 },
  { name: 'Rozmetadlo', activity_type: 'fertilizing', width: 10 },
  { name: 'Obraceč píce', activity_type: 'turning', width: 3 },
  { name: 'Shrnovač píce', activity_type: 'mturning', width: 3 },
  { name: 'Žací stroj', activity_type: 'cutting', width: 3 },
  { name: 'Podmítač', activity_type: 'tilling_1', width: 1.5 },
  { name: 'Pluh', activity_type: 'tilling_2', width: 1.5 },
  { name: 'Pluh', activity_type: 'tilling_3', width: 1.5 },
  { name: 'Smyky', activity_type: 'tilling_4', width: 4 },
  { name: 'Brány', activity_type: 'tilling_5', width: 4 },
  { name: 'Smyky a brány', activity_type: 'tilling_6', width: 4 },
  { name: 'Plečka', activity_type: 'tilling_7', width: 4 },
  { name: 'Válce', activity_type: 'tilling_8', width: 4 },
  { name: 'Drtička natě', activity_type: 'tilling_9', width: 4 },
] as const
