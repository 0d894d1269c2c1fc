import { date, record, text } from '../../../platform/data.ts'

/** A Bluetooth chip of the farm: on an implement, or a driver's key fob. */
export const IdDevicesSchema = record({
  _id: text().optional(),
  mac: text().max(100).label('MAC adresa'),
  type: text()
    .allowed(['implement', 'user'])
    .label('Typ trackeru')
    .hint({
      options: [
        { value: 'implement', label: 'čip na agregaci' },
        { value: 'user', label: 'ID kličenka' },
      ],
    }),
  created: date().onInsert(() => new Date()),
  user_id: text().optional(),
  company_id: text().optional().hint({ hidden: true }),
  last_update: date().onSave(() => new Date()),
  note: text().optional().label('Poznámka'),
})

/** A chip that some unit sees now. */
export const CurrentActiveConnectionsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  device_mac: text(),
  tracker_id: text(),
  machine_id: text().optional(),
  connected: date(),
})

export const TrackersEventsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  /** The unit that saw the chip. */
  tracker_id: text(),
  device_mac: text().optional(),
  date: date(),
  event: text().allowed(['connected', 'disconnected', 'rendezvous']),
  machine_id: text().optional(),
  implement_id: text().optional(),
  /** Who carries the key fob. */
  holder_id: text().optional(),
  archived: date().optional(),
})
