import { Sensors } from '../data/sensors.ts'
import { Widget, type WidgetRecord } from '../data/widget.ts'

/** The sensor that it shows, as long as its owner has it: whoever has sold a station shows it no more. */
export function shownBy({ sensor_id, user_id, company_id }: WidgetRecord) {
  const sensor = Sensors.findOne({ _id: sensor_id, archived: null })
  const isTheirs = sensor?.user_id?.includes(user_id) || (!!company_id && sensor?.company_id?.includes(company_id))
  return isTheirs ? sensor : undefined
}

/** Whether somebody shows this of the station to everybody. */
export const publishes = (address: string, what: Partial<WidgetRecord>): boolean =>
  Sensors.find({ address, archived: null })
    .fetch()
    .some(({ _id }) =>
      Widget.find({ sensor_id: _id, active: true, ...what })
        .fetch()
        .some(shownBy),
    )
