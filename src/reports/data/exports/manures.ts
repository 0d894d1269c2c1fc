import { number } from '../../../core/data/formatting.ts'
import { textTable } from '../../../platform/data.ts'
import { fileCells, fileHeadings } from '../manureColumns.ts'
import type { ManureAnswer, ManureSums } from '../manures.ts'
import { line, quoted } from './csv.ts'

const heading = textTable('packages.ui-reports.pages.Report_manures_page.exportHeaders.', ['summary'])

/** What each herd gave. Its lines end without a separator, unlike the headings. */
export const manuresCsv = ({ report }: ManureAnswer): string =>
  line(fileHeadings()) + report.map(row => `${fileCells(row).map(quoted).join(';')}\n`).join('')

export const manureLabel = textTable('packages.ui-reports.pages.Report_manures_page.summaryRowsExport.', [
  'row1',
  'row2',
  'row3',
  'row4',
  'row5',
  'row6',
  'row7',
  'row6fulfilled',
  'row6unfulfilled',
  'row7fulfilled',
  'row7unfulfilled',
])

/** A rule and whether the farm keeps it. */
export interface Verdict {
  name: string
  /** Nothing where the rule can't be judged. */
  isKept: boolean | undefined
  word: string
  detail: string
}

const judging = textTable('reports.manures.judging.', ['soFar', 'noYear', 'noLand'])

export function verdictsOf(sums: ManureSums): [nitrogen: Verdict, dzes6: Verdict] {
  const { judged, nitrogen_land_area_kg_ha: nitrogen, dzes6_threshold: threshold } = sums
  function verdict(figure: number | undefined, isKept: boolean | undefined, kept: string, broken: string) {
    if (!judged) return { isKept: undefined, word: judging('noYear') }
    if (!figure) return { isKept: undefined, word: judging('noLand') }
    const word = isKept ? kept : broken
    return { isKept, word: judged === 'running' ? judging('soFar', { verdict: word }) : word }
  }
  return [
    {
      name: manureLabel('row6'),
      // no nitrogen is little nitrogen
      ...verdict(
        sums.land_area_ha,
        sums.nitrogen_rule_passed,
        manureLabel('row6fulfilled'),
        manureLabel('row6unfulfilled'),
      ),
      detail: `${number(nitrogen)} kg/ha`,
    },
    {
      name: manureLabel('row7'),
      ...verdict(threshold, sums.dzes6_passed, manureLabel('row7fulfilled'), manureLabel('row7unfulfilled')),
      detail: `min. ${number(threshold)} t`,
    },
  ]
}

/** The farm's sums and whether it keeps the two rules. */
export function manuresSummaryCsv({ overall }: ManureAnswer): string {
  const [nitrogen, dzes6] = verdictsOf(overall)
  const rows = [
    [manureLabel('row1'), number(overall.land_area_ha)],
    [manureLabel('row2'), number(overall.arable_land_area_ha)],
    [manureLabel('row3'), number(overall.yearly_manures_production)],
    [manureLabel('row4'), number(overall.nitrogen_input_kg)],
    [manureLabel('row5'), number(overall.nitrogen_land_area_kg_ha)],
    [nitrogen.name, nitrogen.word],
    [dzes6.name, `${dzes6.word} (${dzes6.detail})`],
  ]
  return `${heading('summary')};;\n${rows.map(([label, value]) => `${label}; ${quoted(value)};\n`).join('')}`
}
