import { date, flag, record, text } from '../../../platform/data.ts'

/** A GPS unit in the service's inventory. */
export const TrackerDevicesSchema = record({
  _id: text().optional(),
  tracker_id: text().max(100).label('ID trackeru'),
  created: date().onInsert(() => new Date()),
  /** Who registered it. */
  user_id: text().optional(),
  company_id: text().optional(),
  manufacturer_id: text().optional().label('Sestavil'),
  last_update: date().onSave(() => new Date()),
  ready_to_ship: flag().optional().label('Připraveno pro zákazníka'),
  note: text().optional().label('Poznámka'),
  gsm_bitrate: text().optional().label('GSM bitrate'),
  fw_version: text().optional().label('Verze firmware'),
  sim_internal_number: text().optional().label('Výrobní číslo'),
  sim_phone_number: text().optional().label('Telefonní číslo'),
  sim_activation_date: date().optional().label('Datum aktivace'),
  sim_pin1: text().optional().secret().label('PIN1'),
  sim_pin2: text().optional().secret().label('PIN2'),
  sim_puk1: text().optional().secret().label('PUK1'),
  sim_puk2: text().optional().secret().label('PUK2'),
  orvana_protocol_version: text().optional().label('Verze protokolu Orvana'),
  type: text()
    .allowed(['machine', 'place'])
    .default('machine')
    .label('Typ zařízení')
    .hint({
      firstOption: false,
      options: [
        { value: 'machine', label: 'GPS do stroje' },
        { value: 'place', label: 'Sledování docházky' },
      ],
    }),
  /** When it was last taken from a customer without an end to his time with it. */
  returned: date().optional(),
  removed: date().optional(),
  archived: date().optional(),
})

/** Who holds a unit, and when. */
export const TrackersAssignmentsSchema = record({
  _id: text().optional(),
  tracker_id: text().max(100).label('ID trackeru'),
  /** Who of the staff has given it out. */
  user_id: text().optional(),
  company_id: text().optional(),
  /** The customer. */
  owner_id: text(),
  from: date().label('Platné od'),
  to: date().optional().label('Platné do'),
  created: date().onInsert(() => new Date()),
  last_update: date().onSave(() => new Date()),
}).period('from', 'to')
