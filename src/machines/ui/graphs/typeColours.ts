import { getActivityTypeLabel } from '../../../activities/data/typeLooks.ts'
import { typeOfWork } from '../../../activities/data/typesOfWork.ts'
import { t } from '../../../platform/data.ts'
import { OTHER_WORK } from './bars.ts'

/** Kinds of work share colours, as all tillage does: the second of a colour is striped, the third dotted, and so on. */
const patterns = [
  '',
  'repeating-linear-gradient(45deg, rgb(255 255 255 / 0.55) 0 3px, transparent 3px 8px)',
  'radial-gradient(rgb(255 255 255 / 0.7) 25%, transparent 30%) 0 0 / 7px 7px',
  'repeating-linear-gradient(90deg, rgb(255 255 255 / 0.55) 0 2px, transparent 2px 6px)',
  'repeating-linear-gradient(-45deg, rgb(0 0 0 / 0.35) 0 3px, transparent 3px 8px)',
  'repeating-linear-gradient(0deg, rgb(0 0 0 / 0.35) 0 2px, transparent 2px 6px)',
]

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

export const colourOf = (type: string | null | undefined): string =>
  type === OTHER_WORK ? '#42a5f5' : typeOfWork(type).theme.backgroundColor
export const labelOf = (type: string | null | undefined): string =>
  type === OTHER_WORK ? t('machines.graph.otherWork') : capital(getActivityTypeLabel(type))

/** How the kinds of work of one graph are drawn and called. */
export function looksOf(types: readonly string[]) {
  const met = new Map<string, number>()
  return types.map(type => {
    const colour = colourOf(type)
    const times = met.get(colour) ?? 0
    met.set(colour, times + 1)
    const pattern = patterns[times % patterns.length]
    return { type, label: labelOf(type), background: pattern ? `${pattern}, ${colour}` : colour }
  })
}
