import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite'
import { quoted, sourceId } from './sources.ts'
import { whileOpen, writeSeries, writeSoon } from './store.ts'

export { closeSeries, openSeries, writeSeries } from './store.ts'

/** One moment of a source: its time in milliseconds, and what was measured. */
export type Point<Field extends string> = { time: number } & { [F in Field]?: number | null | undefined }

export interface Series<Field extends string> {
  /**
   * Takes a point in; what another one of the same moment says takes its place, so whoever is unsure sends again. The answer
   * comes once the point is stored. Reading knows it at once. `whenNew` is called unless all of it was there already; what
   * that adds to a series is stored together with the point.
   */
  add(source: string, point: Point<Field>, whenNew?: () => void): Promise<void>
  /** Those of a source from one moment to another, both included, in the order of time: the newest if there are more. */
  read(source: string, from: number, to: number, most?: number): Point<Field>[]
  /** The newest point, or the newest up to a moment. */
  latest(source: string, upTo?: number): Point<Field> | undefined
  /** The time of the oldest point from a moment on, or of the one that comes so many after it. */
  begins(source: string, from: number, after?: number): number | undefined
}

/**
 * Declares a kind of measured values. `parts` says of each field how many parts of its unit are told apart: values are
 * stored as whole numbers, which take a fraction of the room. A field that is added later is empty in older points.
 */
export function series<const Field extends string>(name: string, parts: Record<Field, number>): Series<Field> {
  const fields = Object.keys(parts) as Field[]
  const table = quoted(name)
  const statements = (): Statements => whileOpen(parts, database => prepared(database, table, parts))

  function write(source: string, point: Point<Field>, whenNew?: () => void): void {
    const values = fields.map(field => {
      const value = point[field]
      return typeof value === 'number' && Number.isFinite(value) ? Math.round(value * parts[field]) : null
    })
    const { changes } = statements().insert.run(sourceId(source, true), Math.round(point.time), ...values)
    if (changes) whenNew?.()
  }

  /** The source's number, once everything reported can be found. */
  function readable(source: string): number | undefined {
    writeSeries()
    return sourceId(source, false)
  }

  return {
    add: (source, point, whenNew) => writeSoon(() => write(source, point, whenNew)),
    read(source, from, to, most = -1) {
      const id = readable(source)
      return id === undefined ? [] : (statements().range.all(id, from, to, most) as Point<Field>[]).reverse()
    },
    latest(source, upTo = Number.MAX_SAFE_INTEGER) {
      const id = readable(source)
      return id === undefined ? undefined : (statements().latest.get(id, upTo) as Point<Field> | undefined)
    },
    begins(source, from, after = 0) {
      const id = readable(source)
      return id === undefined ? undefined : (statements().first.get(id, from, after)?.time as number | undefined)
    },
  }
}

interface Statements {
  insert: { run(...values: SQLInputValue[]): { changes: number | bigint } }
  range: StatementSync
  latest: StatementSync
  first: StatementSync
}

function prepared(database: DatabaseSync, table: string, parts: Record<string, number>): Statements {
  const fields = Object.keys(parts)
  const columns = fields.map(quoted)
  // the key is the table: a day of one source lies in one piece
  database.exec(
    `CREATE TABLE IF NOT EXISTS ${table} (source INTEGER, time INTEGER, ${columns.map(column => `${column} INTEGER, `).join('')}
     PRIMARY KEY (source, time)) WITHOUT ROWID`,
  )
  const present = new Set(
    database
      .prepare(`SELECT name FROM pragma_table_info(?)`)
      .all(table.slice(1, -1))
      .map(row => row.name),
  )
  for (const field of fields)
    if (!present.has(field)) database.exec(`ALTER TABLE ${table} ADD COLUMN ${quoted(field)} INTEGER`)

  // the division in the query is as quick as none
  const shown = fields.map((field, i) =>
    parts[field] === 1 ? columns[i] : `${columns[i]} / ${parts[field]}.0 AS ${columns[i]}`,
  )
  const select = `SELECT ${['time', ...shown].join(', ')} FROM ${table} WHERE source = ?`
  const said = (column: string) => `IFNULL(excluded.${column}, ${table}.${column})`
  const places = ['?', '?', ...fields.map(() => '?')].join(', ')
  return {
    insert: database.prepare(
      `INSERT INTO ${table} (source, time, ${columns.join(', ')}) VALUES (${places})
       ON CONFLICT DO UPDATE SET ${columns.map(column => `${column} = ${said(column)}`).join(', ')}
       WHERE ${columns.map(column => `${table}.${column} IS NOT ${said(column)}`).join(' OR ')}`,
    ),
    range: database.prepare(`${select} AND time BETWEEN ? AND ? ORDER BY time DESC LIMIT ?`),
    latest: database.prepare(`${select} AND time <= ? ORDER BY time DESC LIMIT 1`),
    first: database.prepare(`SELECT time FROM ${table} WHERE source = ? AND time >= ? ORDER BY time LIMIT 1 OFFSET ?`),
  }
}
