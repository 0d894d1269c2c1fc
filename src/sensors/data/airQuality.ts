import { t, textTable } from '../../platform/data.ts'
import { type Measured, valueOf } from './measurements.ts'

export type Grade = 1 | 2 | 3 | 4 | 5 | 6

/** Where each grade ends, from the best one on: micrograms in a cubic metre. */
const bounds = {
  co: [1000, 2000, 4000, 10_000, 30_000],
  so2: [25, 50, 120, 250, 500],
  no2: [25, 50, 100, 200, 400],
  pm100: [20, 40, 70, 90, 180],
  o3: [33, 65, 120, 180, 240],
} as const
/** These begin with the second grade, and a bound belongs to the worse one. */
const finest = [12, 17, 25] as const

export const pollutants = ['pm25', 'pm100', 'no2', 'so2', 'co', 'o3'] as const
export type Pollutant = (typeof pollutants)[number]
export const isPollutant = (channel: string): channel is Pollutant => pollutants.includes(channel as Pollutant)

export const AIR_POLUTION_COLORS: Record<Grade, string> = {
  1: '#90CAF9',
  2: '#558B2F',
  3: '#f9a825',
  4: '#ef6c00',
  5: '#c62828',
  6: '#4e342e',
}
const grades = ['1', '2', '3', '4', '5', '6'] as const
const gradeName = textTable('packages.ui-sensors.helpers.SensorChartDataHelpers.gradeTexts.', grades)
export const gradeText = (grade: Grade): string => gradeName(`${grade}`)

/** How bad so much of it is; nothing of a value that is none. */
export function gradeOf(channel: string, value: unknown): Grade | undefined {
  if (!isPollutant(channel) || typeof value !== 'number' || !value) return undefined
  if (channel === 'pm25') return (2 + finest.filter(bound => value >= bound).length) as Grade
  return (1 + bounds[channel].filter(bound => value > bound).length) as Grade
}

export interface Band {
  grade: Grade
  from: number
  /** Missing of the last one. */
  to?: number
}
export function bandsOf(channel: Pollutant): Band[] {
  const ends: readonly number[] = channel === 'pm25' ? finest : bounds[channel]
  const first = channel === 'pm25' ? 2 : 1
  return [0, ...ends].map((from, i) => ({
    grade: (first + i) as Grade,
    from,
    ...(i < ends.length && { to: ends[i]! }),
  }))
}

const advice = textTable('packages.ui-sensors.helpers.AirPolutionInfo.levels.', [
  '1.str',
  '1.title',
  '2.str',
  '2.title',
  '3.str',
  '3.title',
  '4.str',
  '4.title',
  '5.str',
  '5.title',
  '6.str',
  '6.title',
])
const kinds = ['success', 'success', 'info', 'info', 'warning', 'error'] as const

export interface Recommendation {
  /** Nothing where none of the pollutants is measured. */
  level?: Grade
  message: string
  title: string
  alertType: (typeof kinds)[number] | ''
  color: string
}

/** What the worst of the pollutants means for whoever is outside. */
export const AirPolutionInfo = {
  getRecommendation(values: Measured['data'], sensor?: { sensors?: readonly string[] | null }): Recommendation {
    const measured = pollutants.filter(channel => !sensor || sensor.sensors?.includes(channel))
    const grades = measured.flatMap(channel => gradeOf(channel, valueOf({ data: values ?? {} }, channel)) ?? [])
    const lead = t('packages.ui-sensors.helpers.AirPolutionInfo.message')
    if (!grades.length) return { message: `${lead} `, title: '', alertType: '', color: 'white' }
    const level = Math.max(...grades) as Grade
    const text = (part: 'str' | 'title') => advice(`${level}.${part}`)
    return {
      level,
      message: `${lead} ${text('str')}`,
      title: text('title'),
      alertType: kinds[level - 1]!,
      color: AIR_POLUTION_COLORS[level],
    }
  },
}
