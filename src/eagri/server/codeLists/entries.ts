import { withoutMarks } from '../../../platform/data.ts'
import {
  EagriCrops,
  EagriEnumerations,
  EagriFeedingCategories,
  EagriFertilizersNitro,
  EagriNitroRules,
  EagriPlantsProtections,
} from '../../data/codeLists/index.ts'

export type Row = Record<string, unknown>

/** A record as a register gives it. */
export interface RegisterItem {
  attributes?: Row
  /** How the nitrogen has been judged over time; the last judgement counts. */
  NS?: Row[] | null
}

const searchable = (row: Row, ...names: string[]): Row =>
  Object.fromEntries(
    names.flatMap(name => {
      const value = row[name]
      return typeof value === 'string' ? [[`${name}_na`, withoutMarks(value)]] : []
    }),
  )

/** Empty for what is no id: such an entry is left out. */
const idOf = (value: unknown): string => (typeof value === 'string' || typeof value === 'number' ? String(value) : '')

export function fertilizer(item: RegisterItem): Row {
  const { attributes = {}, NS } = item ?? {}
  const effect = NS?.length && { NS: NS.at(-1) }
  return { ...attributes, ...searchable(attributes, 'NAZ', 'VYR', 'ZAD'), ...effect, _id: idOf(attributes.ID) }
}

function crop(row: Row): Row {
  const values = { ...row, ...searchable(row, 'NAZEV') }
  const prefixed = Object.entries(values).map(([key, value]) => [`lpi:${key}`, value] as const)
  return { _id: idOf(row.ID), ...Object.fromEntries(prefixed) }
}

interface RegisterFile {
  fills: object
  /** What a record becomes. The records have the registers' own field names. */
  entry(row: Row): Row
}

export const registerFiles: Record<string, RegisterFile> = {
  crops: { fills: EagriCrops, entry: crop },
  fertilizers: {
    fills: EagriFertilizersNitro,
    entry: ({ NS, ...attributes }) => fertilizer({ attributes, NS: NS as Row[] }),
  },
  protections: { fills: EagriPlantsProtections, entry: row => ({ ...row, ...searchable(row, 'OJP') }) },
  enumerations: {
    fills: EagriEnumerations,
    entry: ({ code, KOD, NAZEV }) => ({ _id: `${idOf(code)}-${idOf(KOD)}`, code, item: { KOD, NAZEV } }),
  },
  feedingCategories: { fills: EagriFeedingCategories, entry: row => ({ ...row, _id: idOf(row.Kod) }) },
  nitroRules: { fills: EagriNitroRules, entry: row => ({ ...row, _id: idOf(row.KOD) }) },
}
