/*
 * Builds the chart option for a disease's coefficient over its season, together with the wording
 * that goes with it. Thresholds are first turned into plain lines, one for a level and two for a
 * band; these then feed the tooltip, the height of the value axis and the marks drawn across the
 * chart. The course is rounded once into points, which serve the curve, the tooltip and the axis
 * alike.
 */
import { ZONE } from '../../../core/data/clock.ts'
import { round, writeNumber } from '../../../core/data/numbers.ts'
import { language, t, textTable } from '../../../platform/data.ts'
import { amountAxis, chartLook, lineLook, timeAxis } from '../../../widgets/offers.ts'
import type { Disease, Threshold } from '../../data/predictions.ts'
import type { Coefficient } from './danger.ts'

/** "12. června" */
export const dayText = (date: Date, month: 'long' | 'numeric' = 'long'): string =>
  date.toLocaleDateString(language(), { day: 'numeric', month, timeZone: ZONE })

/** The explanation of the chart calls its lines by these colours. */
export const LINES = { course: '#2a78a8', limit: '#b3261e', band: '#c2477f' } as const

const text = textTable('packages.ui-sensors.components.PredictionsDataChart.', [
  'predictionCoef',
  'mostProbable',
  'alertBorder',
  'bottom',
  'top',
])

interface Line {
  at: number
  name: string
  label: string
  isBand: boolean
}

/**
 * A description replaces the figure at a level; of a band only the lower line carries it, so it is
 * not written twice. The upper line gets its figure only when show is set, and an empty label is
 * later hidden.
 */
function linesOf(threshold: Threshold): Line[] {
  const name = (which: 'mostProbable' | 'bottom' | 'top') => `${text(which)} ${text('alertBorder')}`
  const { description = '' } = threshold
  if (threshold.type === 'threshold') {
    const { value } = threshold
    return [{ at: value, name: name('mostProbable'), label: description || writeNumber(value), isBand: false }]
  }
  const { from, to, show } = threshold
  const figure = (value: number) => (show ? writeNumber(value) : '')
  return [
    { at: from, name: name('bottom'), label: description || figure(from), isBand: true },
    { at: to, name: name('top'), label: figure(to), isBand: true },
  ]
}

/** Whole tens below the first coefficient, and a tenth above the highest line; without lines the chart decides. */
export function heightsOf(sums: readonly number[], lines: readonly number[]): { min: number; max?: number } {
  // The 100 caps the lower end, also when there are no sums: 37.4 gives 30, but a course that
  // starts at 420 still gives 100.
  const min = 10 * Math.floor(Math.min(100, ...sums) / 10)
  if (!lines.length) return { min: sums.length ? min : 0 }
  const max = Math.floor(Math.max(...lines) * 1.1)
  // A single line at 40 gives a top of 44, under the 100 that an empty course starts from; the
  // axis then begins at 0, so that its ends are not reversed.
  return { min: min < max ? min : 0, max }
}

/** The coefficient over the season, against the lines that it must not reach. */
export function predictionOption(
  { name, description, startDate, endDate, threshold }: Disease,
  course: readonly Coefficient[],
  verdict: string,
) {
  const lines = (threshold ?? []).flatMap(linesOf)
  const points = course.map(({ date, sum }) => [date.getTime(), round(sum, 2)] as const)
  // The course may run past the end of the season, and axis and lines then reach to its last
  // point; an empty course leaves the end date.
  const last = Math.max(endDate.getTime(), points.at(-1)?.[0] ?? 0)
  return {
    ...chartLook(`${description || name}. ${verdict}.`),
    legend: { show: false },
    grid: { left: 4, right: 12, top: 12, bottom: 4, outerBoundsMode: 'same' as const },
    tooltip: {
      trigger: 'axis' as const,
      confine: true,
      // Takes one item or a list; without an item the index becomes -1, which finds no point and
      // gives an empty text.
      formatter(items: { dataIndex: number }[] | { dataIndex: number }) {
        const point = points[[items].flat()[0]?.dataIndex ?? -1]
        if (!point) return ''
        const values = lines.map(line => `<br>${line.name}: ${writeNumber(line.at)}`)
        return `${dayText(new Date(point[0]))}<br><b>${text('predictionCoef')}: ${writeNumber(point[1])}</b>${values.join('')}`
      },
    },
    xAxis: {
      type: 'time' as const,
      ...timeAxis,
      min: startDate.getTime(),
      max: last,
      axisLabel: { ...timeAxis.axisLabel, formatter: (time: number) => dayText(new Date(time), 'numeric') },
    },
    yAxis: {
      ...amountAxis(''),
      ...heightsOf(
        points.map(([, sum]) => sum),
        lines.map(({ at }) => at),
      ),
    },
    series: [
      {
        ...lineLook(0),
        name: text('predictionCoef'),
        color: LINES.course,
        data: points,
        markLine: {
          symbol: 'none',
          silent: true,
          animation: false,
          data: lines.map(({ at, label, isBand }) => {
            const color = isBand ? LINES.band : LINES.limit
            // A pair of points makes one mark: from the start of the season to the end of the
            // axis, at the same height.
            return [
              {
                coord: [startDate.getTime(), at],
                lineStyle: { color, width: 2, type: isBand ? [5, 5] : 'solid' },
                label: { show: !!label, position: 'insideStartTop', formatter: () => label, color, fontSize: 13 },
              },
              { coord: [last, at] },
            ]
          }),
        },
      },
    ],
  }
}

export const nameOf = ({ name, description }: Disease): string =>
  description || name || t('packages.ui-sensors.pages.SensorsPage.widgets.unknownDisease')
