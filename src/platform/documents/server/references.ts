import type { DatabaseSync } from 'node:sqlite'
import { isOperators } from '../selector.ts'
import type { Selector } from '../types.ts'

const quoted = (name: string) => `"${name.replaceAll('"', '""')}"`
/** Where the ids stand that documents of a table hold, each with the place of its document. */
export const referencesOf = (name: string) => quoted(`${name}: references`)

/** An index of SQL sees no lists, so the ids in these fields stand in a table of their own, which the database itself keeps. */
export function setReferences(database: DatabaseSync, name: string, fields: readonly string[]): void {
  const [table, references] = [quoted(name), referencesOf(name)]
  const held = (row: string) =>
    `json_array(${fields.map(field => `json_extract(${row}.doc, '$."${field}"')`).join(', ')})`
  const idsOf = (row: string) => `SELECT DISTINCT atom, ${row}.place FROM json_tree(${held(row)}) WHERE type = 'text'`
  const enter = `INSERT INTO ${references} ${idsOf('NEW')};`
  const leave = `DELETE FROM ${references} WHERE (id, place) IN (${idsOf('OLD')});`
  const trigger = (event: string, steps: string) =>
    `CREATE TRIGGER ${quoted(`${name}: ${event}`)} AFTER ${event} ON ${table} ${steps} END`
  const wanted = fields.length
    ? [
        trigger('INSERT', `BEGIN ${enter}`),
        trigger('UPDATE', `WHEN ${held('OLD')} IS NOT ${held('NEW')} BEGIN ${leave} ${enter}`),
        trigger('DELETE', `BEGIN ${leave}`),
      ]
    : []
  const existing = database
    .prepare(`SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND tbl_name = ? ORDER BY rowid`)
    .all(name) as { name: string; sql: string }[]
  if (existing.map(({ sql }) => sql).join() === wanted.join()) return
  for (const old of existing) database.exec(`DROP TRIGGER ${quoted(old.name)}`)
  database.exec(`DROP TABLE IF EXISTS ${references}`)
  if (!fields.length) return
  database.exec(`CREATE TABLE ${references} (id TEXT, place INTEGER, PRIMARY KEY (id, place)) WITHOUT ROWID`)
  database.exec(
    `INSERT INTO ${references} SELECT DISTINCT atom, place FROM ${table} AS one, json_tree(${held('one')}) WHERE type = 'text' ORDER BY atom`,
  )
  for (const sql of wanted) database.exec(sql)
}

/** Ids of which each document that matches holds one in these fields, if the selector asks for any. */
export function idsAskedFor(selector: Selector, fields: readonly string[]): string[] | undefined {
  for (const [key, wanted] of Object.entries(selector)) {
    const ids = key.startsWith('$')
      ? ofParts(key, wanted, fields)
      : fields.includes(key.split('.')[0]!) && texts(wanted)
    if (ids) return ids
  }
  return undefined
}

function ofParts(key: string, wanted: unknown, fields: readonly string[]): string[] | undefined {
  if (!Array.isArray(wanted)) return undefined
  const parts = wanted.map(part => idsAskedFor(part as Selector, fields))
  if (key === '$and') return parts.find(ids => ids !== undefined)
  return key === '$or' && parts.every(ids => ids !== undefined) ? parts.flat() : undefined
}

function texts(wanted: unknown): string[] | undefined {
  const all = isOperators(wanted) ? wanted.$in : [wanted]
  return Array.isArray(all) && all.every(each => typeof each === 'string') ? all : undefined
}
