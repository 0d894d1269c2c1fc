import type { SQLInputValue } from 'node:sqlite'
import { quoted, sourceId } from './sources.ts'
import { whileOpen, writeSeries, writeSoon } from './store.ts'

/** What a source said of one moment. */
export interface Moment<Reading> {
  /** Milliseconds. */
  time: number
  reading: Reading
}

export interface Readings<Reading extends object> {
  /** Takes a reading in; another one of the same moment takes its place. The answer comes once it is stored. */
  add(source: string, time: number, reading: Reading): Promise<void>
  /** Those of a source from one moment to another, both included, in the order of time: the newest if there are more. */
  read(source: string, from: number, to: number, most?: number): Moment<Reading>[]
  /** The newest, or the newest up to a moment. */
  latest(source: string, upTo?: number): Moment<Reading> | undefined
  /** The time of the oldest one from a moment on, or of the one that comes so many after it. */
  begins(source: string, from: number, after?: number): number | undefined
  /** Gives another source all that this one said before a moment, or from it on, in place of what that one said then. */
  give(source: string, to: string, which: { before: number } | { from: number }): void
  /** Forgets a period, both ends included: for what can be reckoned anew. */
  drop(source: string, from: number, to: number): void
}

/** Declares a kind of measured values that differ from source to source: each moment keeps its own, as they came. */
export function readings<Reading extends object>(name: string): Readings<Reading> {
  const key = {}
  const table = quoted(name)
  const statements = () =>
    whileOpen(key, database => {
      database.exec(
        `CREATE TABLE IF NOT EXISTS ${table} (source INTEGER, time INTEGER, reading TEXT NOT NULL,
         PRIMARY KEY (source, time)) WITHOUT ROWID`,
      )
      const newest = (where: string) =>
        `SELECT time, reading FROM ${table} WHERE source = ? AND ${where} ORDER BY time DESC LIMIT ?`
      return {
        insert: database.prepare(`INSERT OR REPLACE INTO ${table} (source, time, reading) VALUES (?, ?, ?)`),
        range: database.prepare(newest('time BETWEEN ? AND ?')),
        latest: database.prepare(newest('time <= ?')),
        first: database.prepare(
          `SELECT time FROM ${table} WHERE source = ? AND time >= ? ORDER BY time LIMIT 1 OFFSET ?`,
        ),
        give: database.prepare(`UPDATE OR REPLACE ${table} SET source = ? WHERE source = ? AND time BETWEEN ? AND ?`),
        drop: database.prepare(`DELETE FROM ${table} WHERE source = ? AND time BETWEEN ? AND ?`),
      }
    })

  function found(source: string, ask: (id: number) => Record<string, SQLInputValue>[]): Moment<Reading>[] {
    writeSeries()
    const id = sourceId(source, false)
    if (id === undefined) return []
    return ask(id).map(row => ({ time: row.time as number, reading: JSON.parse(row.reading as string) as Reading }))
  }

  return {
    add(source, time, reading) {
      const text = JSON.stringify(reading)
      return writeSoon(() => void statements().insert.run(sourceId(source, true), Math.round(time), text))
    },
    read: (source, from, to, most = -1) => found(source, id => statements().range.all(id, from, to, most)).reverse(),
    latest: (source, upTo = Number.MAX_SAFE_INTEGER) => found(source, id => statements().latest.all(id, upTo, 1))[0],
    begins(source, from, after = 0) {
      writeSeries()
      const id = sourceId(source, false)
      return id === undefined ? undefined : (statements().first.get(id, from, after)?.time as number | undefined)
    },
    give(source, to, which) {
      const [from, until] = 'before' in which ? [0, which.before - 1] : [which.from, Number.MAX_SAFE_INTEGER]
      void writeSoon(() => void statements().give.run(sourceId(to, true), sourceId(source, true), from, until))
      writeSeries()
    },
    drop: (source, from, to) => void writeSoon(() => void statements().drop.run(sourceId(source, true), from, to)),
  }
}
