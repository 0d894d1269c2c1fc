import { type Doc, Failure, latinise, t } from '../../platform/data.ts'
import { type CsvRow, inTurns } from '../../platform/server.ts'
import { columnsOf, valueLabel } from '../data/enumerations.ts'
import type { Imported } from '../data/importing.ts'
import { type Adapter, type ValueFields, valueSchemas } from '../data/schemas/enumerations.ts'

export type Value = Doc<typeof ValueFields>

/** What a value is known by: its code, or its name in a list that has none. */
export const keyOf = (adapter: Adapter): 'name' | 'internal_id' => (adapter === 'default' ? 'name' : 'internal_id')

/**
 * The values of a file, each with the fields that its row has a cell for, also the empty ones. A row that can't be used
 * is told with its line and keeps none of the others out.
 */
export async function valuesIn(
  adapter: Adapter,
  file: readonly CsvRow[],
): Promise<{ values: Value[] } & Pick<Imported, 'first' | 'refused'>> {
  const { rows, columns, isNamed } = withHeading(adapter, file)
  const [schema, key] = [valueSchemas[adapter], keyOf(adapter)]
  const [values, lines, refused] = [[] as Value[], new Map<string, number>(), [] as Imported['refused']]
  for await (const { line, cells, isUnclosed } of inTurns(rows)) {
    if (isUnclosed) {
      refused.push({ line, reason: t('definitions.import.unclosed') })
      continue
    }
    const given = Object.fromEntries(columns.flatMap((name, i) => (name && i < cells.length ? [[name, cells[i]]] : [])))
    const [fault] = schema.faults(given)
    if (fault) {
      refused.push({ line, reason: fault.message })
      continue
    }
    const clean: Value = schema.clean(given)
    const said = (Object.keys(schema.fields) as (keyof Value)[]).filter(name => name in given)
    const value: Value = Object.fromEntries(said.map(name => [name, clean[name]]))
    const earlier = lines.get(value[key]!)
    if (earlier) refused.push({ line, reason: t('definitions.import.twice', { line: earlier }) })
    else {
      lines.set(value[key]!, line)
      values.push(value)
    }
  }
  const [first] = isNamed ? [] : values
  const filled = Object.entries(first ?? {}).flatMap(([name, held]) => (held === undefined ? [] : [name]))
  return { values, ...(first && { first: valueLabel({ _id: '', ...first }, filled) }), refused }
}

/** Which field each column holds: as the first row names them, else in the order of the list's own columns. */
function withHeading(adapter: Adapter, rows: readonly CsvRow[]) {
  const known = columnsOf(adapter)
  const first = (rows[0]?.cells ?? []).map(
    cell => known.find(({ key, label }) => [key, label].some(name => latinise(name) === latinise(cell)))?.key,
  )
  // a value may be called as a column is, and then has its number beside it
  const isNamed = first.some(Boolean) && !rows[0]!.cells.some(cell => /^\S*\d/.test(cell))
  if (!isNamed) return { rows, columns: known.map(({ key }) => key), isNamed }
  const lacking = known.find(({ key, optional }) => !optional && !first.includes(key))
  if (lacking) throw new Failure(422, t('definitions.import.column', { column: lacking.label }))
  return { rows: rows.slice(1), columns: first, isNamed }
}
