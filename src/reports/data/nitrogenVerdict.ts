import { wholeNumber } from '../../core/data/formatting.ts'
import { t, textTable } from '../../platform/data.ts'
import { isInLimit, isOverLimit, type Judged } from './fertilizerRows.ts'

const judged = textTable('reports.book.', ['inLimit', 'inLimits', 'limitUnsure', 'overLimit', 'overLimits'])

/** How the nitrogen of a crop keeps to its limit; nothing where that can't be told. */
export function verdictOf(row: Judged): string {
  const { nitrogenInputLimit: limit, nitrogenInputLimits: limits } = row
  const [isOver, isIn] = [isOverLimit(row), isInLimit(row)]
  if (limit) return judged(isOver ? 'overLimit' : isIn ? 'inLimit' : 'limitUnsure', { limit: wholeNumber(limit) })
  if (!limits || !(isOver || isIn)) return ''
  return judged(isOver ? 'overLimits' : 'inLimits', { from: limits[0], to: limits[1] })
}

/** Between which limits the one of the crop lies that can't be worked out. */
export const rangeOf = ({ nitrogenInputLimits: limits }: Judged): string =>
  limits ? t('reports.book.limits', { from: limits[0], to: limits[1] }) : ''
