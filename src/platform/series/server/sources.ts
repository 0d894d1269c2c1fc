import { whileOpen } from './store.ts'

/** Ids of the texts that sources are named by: the number stands in each row. */
const sourceIds = {}

export function sourceId(name: string, make: true): number
export function sourceId(name: string, make: boolean): number | undefined
export function sourceId(name: string, make: boolean): number | undefined {
  const { ids, find, insert } = whileOpen(sourceIds, database => ({
    ids: new Map<string, number>(),
    find: database.prepare('SELECT id FROM sources WHERE name = ?'),
    insert: database.prepare('INSERT INTO sources (name) VALUES (?)'),
  }))
  let id = ids.get(name) ?? (find.get(name)?.id as number | undefined)
  if (id === undefined && make) id = Number(insert.run(name).lastInsertRowid)
  if (id !== undefined) ids.set(name, id)
  return id
}

export const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`
