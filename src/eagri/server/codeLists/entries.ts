import { withoutMarks } from '../../../platform/data.ts'
import {
  EagriCrops,
  EagriEnumerations,
  EagriFeedingCategories,
  EagriFertilizersNitro,
  EagriNitroRules,
  EagriPlantsProtections,
} from '../../data/codeLists/index.ts'
import { replaceRegister } from './replacing.ts'

type Row = Record<string, unknown>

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

/** Takes a whole list of the fertiliser register; farms keep their own fertilisers. */
export function reloadFertilizersNitro(items: readonly RegisterItem[] | null | undefined): void {
  const entries = items?.map(item => {
    const { attributes = {}, NS } = item ?? {}
    const effect = NS?.length && { NS: NS.at(-1) }
    return { ...attributes, ...searchable(attributes, 'NAZ', 'VYR', 'ZAD'), ...effect, _id: idOf(attributes.ID) }
  })
  replaceRegister(EagriFertilizersNitro, entries)
  console.log('EAGRI: approved fertilizers nitro updated')
}

function crop(row: Row): Row {
  const values = { ...row, ...searchable(row, 'NAZEV') }
  const prefixed = Object.entries(values).map(([key, value]) => [`lpi:${key}`, value] as const)
  return { _id: idOf(row.ID), ...Object.fromEntries(prefixed) }
}

const rows = (list: unknown): Row[] => {
  if (!Array.isArray(list)) throw new Error('A register file holds a list of records')
  return list as Row[]
}

/** What each file of records fills. The records have the registers' own field names. */
export const registerFiles: Record<string, (list: unknown) => void> = {
  crops: list => replaceRegister(EagriCrops, rows(list).map(crop)),
  fertilizers: list =>
    reloadFertilizersNitro(rows(list).map(({ NS, ...attributes }) => ({ attributes, NS: NS as Row[] }))),
  protections: list =>
    replaceRegister(
      EagriPlantsProtections,
      rows(list).map(row => ({ ...row, ...searchable(row, 'OJP') })),
    ),
  enumerations: list =>
    replaceRegister(
      EagriEnumerations,
      rows(list).map(({ code, KOD, NAZEV }) => ({ _id: `${idOf(code)}-${idOf(KOD)}`, code, item: { KOD, NAZEV } })),
    ),
  feedingCategories: list =>
    replaceRegister(
      EagriFeedingCategories,
      rows(list).map(row => ({ ...row, _id: idOf(row.Kod) })),
    ),
  nitroRules: list =>
    replaceRegister(
      EagriNitroRules,
      rows(list).map(row => ({ ...row, _id: idOf(row.KOD) })),
    ),
}
