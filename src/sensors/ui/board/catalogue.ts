import { latinise, t, textTable } from '../../../platform/data.ts'
import { channelsOf, channelTitle, chartsOf } from '../../data/channels.ts'
import type { Disease } from '../../data/predictions.ts'
import type { Sensor } from '../../data/sensors.ts'
import type { Content } from './widgetSizes.ts'

type Station = Pick<Sensor, '_id' | 'name' | 'type' | 'sensors'>
/** The models that are reckoned for a station, by their numbers. */
export type Diseases = Readonly<Record<string, Pick<Disease, 'name' | 'description'>>>

export interface CatalogueEntry {
  /** Among those of its sensor. */
  title: string
  /** Among all. */
  label: string
  /** What it brings, in rows. */
  widgets: Content[][]
}
export interface CatalogueArea {
  label: string
  entries: CatalogueEntry[]
}
export interface CatalogueSensor {
  sensorId: string
  label: string
  areas: CatalogueArea[]
}

const areaTitle = textTable('packages.ui-sensors.pages.SensorsPage.addSensorMenu.', [
  'overviews',
  'sensors',
  'graphs',
  'predictions',
])
const named = textTable('packages.ui-sensors.pages.SensorsPage.widgets.', ['status', 'history', 'table'])

const isAir = ({ type }: Station) => !!type?.startsWith('air')
/** The models know the weather, not the ground. */
const hasModels = ({ type, sensors }: Station) =>
  !!type?.startsWith('meteo') && !sensors?.some(channel => channel.startsWith('soil'))

function diseaseTitle(diseases: Diseases, id: number | undefined): string {
  const disease = diseases[String(id)]
  if (!disease) return t('packages.ui-sensors.pages.SensorsPage.widgets.unknownDisease')
  return [disease.name, disease.description].filter(Boolean).join('/')
}

/** What a widget shows, without the name of its sensor. */
export function titleOf(widget: Content, sensor: Pick<Sensor, 'type'>, diseases: Diseases): string {
  switch (widget.type) {
    case 'SensorStatusWidget':
      return named('status')
    case 'SensorHistoryWidget':
      return named('history')
    case 'SensorTableWidget':
      return named('table')
    case 'SensorSuggestionWidget':
      return t('packages.ui-sensors.pages.SensorsPage.widgets.recomendation')
    case 'SensorPredictionWidget':
      return diseaseTitle(diseases, widget.sensorPredictionId)
    default:
      return channelTitle(sensor, widget.sensorDataType ?? '')
  }
}

/** All that can be shown of a sensor, in the order in which it is asked for. */
function contentsOf(sensor: Station, diseases: Diseases) {
  const sensorId = sensor._id
  return {
    overviews: [
      { type: 'SensorStatusWidget', sensorId },
      { type: 'SensorHistoryWidget', sensorId },
      ...(isAir(sensor) ? [{ type: 'SensorSuggestionWidget', sensorId } as const] : []),
    ],
    sensors: channelsOf(sensor).map(sensorDataType => ({ type: 'SensorLastRecordWidget', sensorId, sensorDataType })),
    graphs: chartsOf(sensor).map(({ type }) => ({ type: 'SensorGraphWidget', sensorId, sensorDataType: type })),
    tables: [{ type: 'SensorTableWidget', sensorId }],
    predictions: hasModels(sensor)
      ? Object.keys(diseases).map(id => ({
          type: 'SensorPredictionWidget',
          sensorId,
          sensorPredictionId: Number(id),
        }))
      : [],
  } satisfies Record<string, Content[]>
}

export const everythingOf = (sensor: Station, diseases: Diseases): Content[][] =>
  Object.values(contentsOf(sensor, diseases))

/** What people look at first, where a station measures it. */
const FIRST = ['pm25', 'temp1', 'rainVolume', 'humSoil1', 'pm100', 'hum1', 'windSpeed', 'temp2', 'temp3']
function inShort(sensor: Station, type: 'SensorLastRecordWidget' | 'SensorGraphWidget', count: number): Content[] {
  const own = channelsOf(sensor)
  const first = FIRST.filter(channel => own.includes(channel)).slice(0, count)
  return own
    .filter(channel => first.includes(channel))
    .map(sensorDataType => ({ type, sensorId: sensor._id, sensorDataType }))
}
export const valuesInShort = (sensor: Station): Content[] => inShort(sensor, 'SensorLastRecordWidget', 4)
export const coursesInShort = (sensor: Station): Content[] => inShort(sensor, 'SensorGraphWidget', 2)

export function catalogueOf(sensor: Station, diseases: Diseases): CatalogueSensor {
  const contents = contentsOf(sensor, diseases)
  const entry = (title: string, widgets: Content[][]) => ({ title, label: `${sensor.name} - ${title}`, widgets })
  const single = (widget: Content) => entry(titleOf(widget, sensor, diseases), [[widget]])
  const all = entry(t('packages.ui-sensors.pages.SensorsPage.addSensorMenu.all'), Object.values(contents))
  const [status, history, ...others] = contents.overviews
  const areas = {
    overviews: [all, ...[status!, history!, ...contents.tables, ...others].map(single)],
    sensors: contents.sensors.map(single),
    graphs: contents.graphs.map(single),
    predictions: contents.predictions.map(single),
  }
  return {
    sensorId: sensor._id,
    label: sensor.name,
    areas: (['overviews', 'sensors', 'graphs', 'predictions'] as const)
      .map(name => ({ label: areaTitle(name), entries: areas[name] }))
      .filter(({ entries }) => entries.length),
  }
}

/** Signs that begin an unfinished pattern leave everything in sight. */
function patternOf(search: string): RegExp | undefined {
  try {
    return new RegExp(latinise(search))
  } catch {
    return undefined
  }
}

export function searched(catalogue: readonly CatalogueSensor[], search: string): readonly CatalogueSensor[] {
  const pattern = patternOf(search)
  if (!search || !pattern) return catalogue
  return catalogue
    .map(sensor => ({
      ...sensor,
      areas: sensor.areas
        .map(area => ({ ...area, entries: area.entries.filter(({ label }) => pattern.test(latinise(label))) }))
        .filter(({ entries }) => entries.length),
    }))
    .filter(({ areas }) => areas.length)
}
