import { round, writeNumber } from '../../../core/data/numbers.ts'
import { basePreciseNumber, formatHour } from '../../../core/data/formatting.ts'
import { dayOf } from '../../../core/data/dates.ts'
import { kmh2ms, windDirCs } from '../../../core/data/sensors/index.ts'
import { t, textTable } from '../../../platform/data.ts'
import { type Grade, gradeOf, gradeText } from '../../data/airQuality.ts'
import { getBeaufortGrade } from '../../data/beaufort.ts'
import { inUnit, SensorsConfigs } from '../../data/channels.ts'
import { type Measured, type SensorRecord, valueOf } from '../../data/measurements.ts'

/** The newest value of a channel, as screens write it. */
export interface Reading {
  /** Empty where nothing is known. */
  figure: string
  unit: string
  /** What the value means, or the same in another unit. */
  note?: string
  /** How bad so much of a pollutant is. */
  grade?: Grade
}

const points = ['N', 'NE', 'E', 'SE', 'S', 'SW', 'W', 'NW', 'err'] as const
const windDirection = textTable('common.windDirections.', points)
const grades = [
  'beaufort-0',
  'beaufort-1',
  'beaufort-2',
  'beaufort-3',
  'beaufort-4',
  'beaufort-5',
  'beaufort-6',
  'beaufort-7',
  'beaufort-8',
  'beaufort-9',
  'beaufort-10',
  'beaufort-11',
  'beaufort-12',
] as const
const beaufort = textTable('common.beaufort.', grades)

const inMetres = (speed: number) => `${basePreciseNumber(kmh2ms(speed))}\u00a0m/s`
const strength = (speed: number) => beaufort(grades[getBeaufortGrade(speed)]!).toLowerCase()

export function readingOf(record: Measured | undefined, channel: string): Reading {
  const value = valueOf(record, channel)
  const unit = SensorsConfigs.getConfig(channel)?.unit ?? ''
  if (channel === 'windDir') {
    const point = points.find(each => each === value)
    return { figure: windDirCs(point), unit: '', ...(point && { note: windDirection(point).toLowerCase() }) }
  }
  if (typeof value !== 'number') return { figure: '', unit }
  const grade = gradeOf(channel, value)
  const note =
    channel === 'windSpeed'
      ? inMetres(value)
      : channel === 'windImpact'
        ? `${inMetres(value)}, ${strength(value)}`
        : grade && `${t('packages.ui-widget.components.CurrentChart.helpers.state')}: ${gradeText(grade).toLowerCase()}`
  const figure = writeNumber(round(inUnit(channel, value), 1) + 0, 1)
  return { figure, unit, ...(note && { note }), ...(grade && { grade }) }
}

const HOUR = 3_600_000

/** Today's rain, and that of the hour. A station that has been silent since yesterday doesn't say that it was dry. */
export function rainOf(hourly: SensorRecord | undefined, daily: SensorRecord | undefined, now: number): Reading {
  const isToday = daily?.agg_type === 'daily' && dayOf(daily.date) === dayOf(new Date(now))
  const isRecent = hourly?.agg_type === 'hourly' && now - hourly.date.getTime() < 2 * HOUR
  const [today, inHour] = [isToday && daily.rain?.volumeMm, isRecent && hourly.rain?.volumeMm]
  if (typeof today !== 'number') return { figure: '', unit: 'mm' }
  if (!today)
    return { figure: '0', unit: 'mm', note: t('packages.ui-widget.components.CurrentChart.helpers.noRainToday') }
  const figure = basePreciseNumber(today)
  if (!inHour) return { figure, unit: 'mm', note: t('common.date.today').toLowerCase() }
  const note = t('sensors.rain.ofHour', { amount: basePreciseNumber(inHour), time: formatHour(hourly!.date) })
  return { figure, unit: 'mm', note }
}
