import { Sensors } from '../data/sensors.ts'
import { Widget, type WidgetRecord } from '../data/widget.ts'

/** The sensor that it shows, as long as its owner has it: whoever has sold a station shows it no more. */
export function shownBy({ sensor_id, user_id, company_id }: WidgetRecord) {
  const sensor = Sensors.findOne({ _id: sensor_id, archived: null })
  const isTheirs = sensor?.user_id?.includes(user_id) || (!!company_id && sensor?.company_id?.includes(company_id))
  return isTheirs ? sensor : undefined
}

/** Those of the addresses of whose station somebody shows this to everybody. */
export function published(addresses: readonly string[], what: Partial<WidgetRecord>): string[] {
  const sensors = Sensors.distinct('_id', { address: { $in: [...addresses] }, archived: null })
  const widgets = Widget.find({ sensor_id: { $in: sensors }, active: true, ...what }).fetch()
  return widgets.flatMap(widget => shownBy(widget)?.address ?? [])
}
