import { round, writeNumber } from '../../../core/data/numbers.ts'
import { writeDate } from '../../../core/data/dates.ts'
import { t, textTable } from '../../../platform/data.ts'
import { amountAxis, chartLook, lineLook, timeAxis } from '../../../widgets/offers.ts'
import { AIR_POLUTION_COLORS, bandsOf, isPollutant } from '../../data/airQuality.ts'
import { type ChannelConfig, inUnit } from '../../data/channels.ts'
import { type AggType, type SensorRecord, valueOf } from '../../data/measurements.ts'

const HOUR = 3_600_000
/** How far apart records lie, at most: a day may have 25 hours. */
const steps = { hourly: HOUR, daily: 25 * HOUR, monthly: 31 * 24 * HOUR }

/** Between two labels of the time axis: a day's record has no hours, and a month's no days. */
const leastStep = { all: 0, hourly: HOUR, daily: 24 * HOUR, monthly: 28 * 24 * HOUR }
/** So few values are marked on their line: they can be told apart, and one alone is no line. */
const MOST_MARKED = 31

/** A moment, and what was measured then: in the middle, at least and at most. */
export interface ChartPoint {
  time: number
  mean?: number
  min?: number
  max?: number
}

const shownValue = (channel: string, value: unknown) =>
  typeof value === 'number' ? round(inUnit(channel, value), 2) : undefined

export function pointsOf(records: readonly SensorRecord[], channel: string): ChartPoint[] {
  return records.map(record => {
    const extremes = (channel === 'pressure' ? record.data : record) as Record<string, unknown> | undefined
    const [mean, min, max] = [valueOf(record, channel), extremes?.[`min_${channel}`], extremes?.[`max_${channel}`]]
    return {
      time: record.date.getTime(),
      mean: shownValue(channel, mean),
      min: shownValue(channel, min),
      max: shownValue(channel, max),
    }
  })
}

/** What a station had not measured stays open: a line across would say what nobody knows. */
export function withGaps(points: readonly ChartPoint[], aggType: AggType): ChartPoint[] {
  const apart = points.slice(1).map((point, i) => point.time - points[i]!.time)
  /** A station may report more often than it did before: what is usual is told by the records around. */
  function usualAt(place: number): number {
    if (aggType !== 'all') return steps[aggType]
    const around = apart.slice(Math.max(0, place - 5), place + 6).sort((one, other) => one - other)
    return around[around.length >> 1] ?? HOUR
  }
  return points.flatMap((point, i) => {
    const usual = i ? usualAt(i - 1) : 0
    return i && apart[i - 1]! > usual * 2.5 ? [{ time: points[i - 1]!.time + usual }, point] : [point]
  })
}

/** No chart is wider. */
const WIDEST_PIXELS = 1200

const isKnown = ({ mean }: ChartPoint) => mean !== undefined

/** Gaps that no pixel could show would leave nothing of a line between them. */
function withoutHairlines(points: readonly ChartPoint[], width: number): ChartPoint[] {
  const shown: ChartPoint[] = []
  let gap: ChartPoint[] = []
  for (const point of points) {
    if (!isKnown(point)) gap.push(point)
    else {
      const last = shown.at(-1)
      if (!last || point.time - last.time >= width) shown.push(...gap)
      gap = []
      shown.push(point)
    }
  }
  return [...shown, ...gap]
}

/** A long line as it can be told apart: of each column of pixels its extremes, and every gap that can be seen. */
export function thinned(points: readonly ChartPoint[]): readonly ChartPoint[] {
  if (points.length <= WIDEST_PIXELS) return points
  const start = points[0]!.time
  const width = (points.at(-1)!.time - start) / WIDEST_PIXELS
  const columnOf = ({ time }: ChartPoint) => Math.floor((time - start) / width)
  const groups: ChartPoint[][] = []
  for (const point of withoutHairlines(points, width)) {
    const last = groups.at(-1)
    if (last && columnOf(last[0]!) === columnOf(point) && isKnown(last[0]!) === isKnown(point)) last.push(point)
    else groups.push([point])
  }
  return groups.flatMap(extremesOf)
}

function extremesOf(points: readonly ChartPoint[]): ChartPoint[] {
  const least = (valueOf: (point: ChartPoint) => number) =>
    points.reduce((found, point) => (valueOf(point) < valueOf(found) ? point : found))
  const kept = new Set([
    // one point alone is no line
    points[0],
    points.at(-1),
    least(({ mean }) => mean!),
    least(({ mean }) => -mean!),
    least(({ min, mean }) => min ?? mean!),
    least(({ max, mean }) => -(max ?? mean!)),
  ])
  return points.filter(point => kept.has(point))
}

const pattern = { all: 'dd.MM. HH:mm', hourly: 'dd.MM. HH:mm', daily: 'dd.MM.yyyy', monthly: 'MM/yyyy' }
export const momentText = (time: number, aggType: AggType): string => writeDate(new Date(time), pattern[aggType])

/** No axis goes on above 100 %. */
const mostPercent = ({ max }: { max: number }) => (max > 90 ? 100 : null)

interface Shown {
  points: readonly ChartPoint[]
  config: ChannelConfig
  title: string
  aggType: AggType
}

/** As Czechs write them, where the chart library has English months. */
const timeLabels = { year: '{yyyy}', month: '{M}/{yyyy}', day: '{d}. {M}.', hour: '{HH}:{mm}', minute: '{HH}:{mm}' }

const text = textTable('packages.ui-sensors.helpers.SensorChartDataHelpers.', ['minimum', 'maximum'])
const amount = (value: number | undefined, unit: string) =>
  value === undefined ? '–' : `${writeNumber(value)} ${unit}`.trim()

/** The course of one channel: the mean as a line within the band that it moved in, rain as columns. */
export function courseOption({ points, config: { type, unit, graph }, title, aggType }: Shown) {
  const shown = thinned(withGaps(points, aggType))
  const known = points.filter(point => point.mean !== undefined)
  const hasBand = graph === 'line' && known.some(({ min, max }) => min !== undefined && min !== max)
  const line = (value: (point: ChartPoint) => number | undefined) =>
    shown.map(point => [point.time, value(point) ?? null] as const)
  const band = {
    type: 'line',
    symbol: 'none',
    stack: 'band',
    stackStrategy: 'all',
    silent: true,
    tooltip: { show: false },
  }
  return {
    ...chartLook(description(title, known, unit)),
    // each new record would start it again
    animation: false,
    legend: { show: false },
    grid: { left: 4, right: 12, top: 4, bottom: 4, outerBoundsMode: 'same' as const },
    tooltip: {
      trigger: 'axis' as const,
      confine: true,
      formatter(items: { dataIndex: number }[] | { dataIndex: number }) {
        const point = shown[[items].flat()[0]?.dataIndex ?? -1]
        if (!point) return ''
        const extremes =
          hasBand && point.min !== point.max ? `<br>${amount(point.min, '')} – ${amount(point.max, unit)}` : ''
        return `${momentText(point.time, aggType)}<br><b>${amount(point.mean, unit)}</b>${extremes}`
      },
    },
    xAxis: {
      type: 'time' as const,
      ...timeAxis,
      minInterval: leastStep[aggType],
      axisLabel: {
        ...timeAxis.axisLabel,
        formatter: aggType === 'monthly' ? '{M}/{yyyy}' : aggType === 'daily' ? '{d}. {M}.' : timeLabels,
      },
    },
    yAxis: { ...amountAxis(unit), scale: graph === 'line', ...(unit === '%' && { max: mostPercent }) },
    series: [
      ...(hasBand
        ? [
            { ...band, name: text('minimum'), data: line(({ min, mean }) => min ?? mean), lineStyle: { opacity: 0 } },
            {
              ...band,
              name: text('maximum'),
              lineStyle: { opacity: 0 },
              data: line(({ min, max }) => (min === undefined || max === undefined ? undefined : max - min)),
              areaStyle: { color: '#41691c', opacity: 0.16 },
            },
          ]
        : []),
      graph === 'column'
        ? { type: 'bar', name: title, data: line(({ mean }) => mean), color: '#4a9bc7', barMaxWidth: 24 }
        : {
            ...lineLook(0),
            color: '#41691c',
            name: title,
            showSymbol: known.length <= MOST_MARKED,
            data: line(({ mean }) => mean),
            ...gradeAreas(type, known),
          },
    ],
  }
}

/** Behind a pollutant's line stands how bad so much of it is. */
function gradeAreas(channel: string, points: readonly ChartPoint[]) {
  if (!isPollutant(channel) || !points.length) return {}
  const most = Math.max(...points.map(({ max, mean }) => max ?? mean ?? 0))
  const data = bandsOf(channel)
    .filter(({ from }) => from <= most)
    .map(({ grade, from, to }) => [
      { yAxis: from, itemStyle: { color: AIR_POLUTION_COLORS[grade], opacity: 0.14 } },
      { yAxis: Math.min(to ?? Infinity, most * 1.05) },
    ])
  return { markArea: { silent: true, data } }
}

function description(title: string, points: readonly ChartPoint[], unit: string): string {
  if (!points.length) return title
  const least = Math.min(...points.map(({ min, mean }) => min ?? mean!))
  const most = Math.max(...points.map(({ max, mean }) => max ?? mean!))
  return t('sensors.chart.description', { title, from: amount(least, unit), to: amount(most, unit) })
}
