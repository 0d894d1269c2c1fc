import { AppLogsModel } from '../../eagri/data/portal/appLogs.ts'
import { Failure, ownedAlive, same, t, unauthorized, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { countLarge, type CsvRow, fileRows, inPortions, Places, route, transact } from '../../platform/server.ts'
import { type Enumeration, Enumerations, type EnumerationValue, EnumerationValues } from '../data/enumerations.ts'
import { IMPORT, type Imported } from '../data/importing.ts'
import { keyOf, type Value, valuesIn } from './fileRows.ts'

const LARGEST = 5 * 1024 * 1024
const MOST_ROWS = 10_000
/** A farm brings one file after the other: the same one sent twice would add all its values twice. */
const places = new Places(4)
const tooLarge = () => {
  throw new Failure(413, 'common.fileTooLarge')
}

route('POST', IMPORT, 'signedIn', async (request, reply) => {
  if (!userIsInRoleOrIsCompanyAdmin('enumerations.edit')) throw unauthorized()
  countLarge(request, LARGEST)
  let data: Buffer | undefined
  let id: unknown
  for await (const part of request.parts({ limits: { fileSize: LARGEST, files: 1, fields: 5 } })) {
    if (part.type === 'file') data = await part.toBuffer().catch(tooLarge)
    else if (part.fieldname === 'enumerationId') id = part.value
  }
  const enumeration = typeof id === 'string' && Enumerations.findOne(ownedAlive(id))
  if (!enumeration) throw new Failure(404, 'definitions.enumerations.gone')
  const rows = await fileRows(data ?? Buffer.alloc(0))
  // the first row may hold the headings
  if (rows.length > MOST_ROWS + 1) throw new Failure(413, t('definitions.import.tooLong', { most: MOST_ROWS }))
  const imported = await places.take(() => importValues(enumeration, [...rows]))
  const { added, changed, same, removed, refused } = imported
  const outcome = { added, changed, refused: refused.length }
  AppLogsModel.log(enumeration.name, AppLogsModel.TYPE.ENUMERATION_VALUES_IMPORT, outcome)
  // a file of which nothing could be used hasn't been imported
  return reply.code(added + changed + same + removed ? 200 : 422).send(imported)
})

/**
 * Only what the file says anew is written: what it has said before stays as the farm has written it since, or off the list.
 */
export async function importValues(enumeration: Enumeration, rows: readonly CsvRow[]): Promise<Imported> {
  const { values, ...told } = await valuesIn(enumeration.adapter, rows)
  const imported: Imported = { added: 0, changed: 0, same: 0, removed: 0, ...told }
  const key = keyOf(enumeration.adapter)
  const stored = EnumerationValues.find({ enumeration_id: enumeration._id }).fetch()
  const offered = new Map(stored.filter(value => !value.deleted).map(value => [value[key], value]))
  /** The farm may have given it another name or number since. */
  const made = new Map(stored.flatMap(value => (value.import_hash ? [[saidOf(value)[key], value] as const] : [])))
  // what is stored stays if the rest fails: the same file once more brings what is missing
  for await (const portion of inPortions(values))
    transact(() => {
      for (const value of portion) {
        const name = value[key]
        imported[write(enumeration._id, value, offered.get(name), made.get(name))]++
      }
    })
  return imported
}

/** What files have said of a value until now. */
const saidOf = (value: EnumerationValue | undefined): Value =>
  value?.import_hash?.startsWith('{') ? (JSON.parse(value.import_hash) as Value) : {}

function write(
  enumeration_id: string,
  value: Value,
  offered: EnumerationValue | undefined,
  made: EnumerationValue | undefined,
): 'added' | 'changed' | 'same' | 'removed' {
  const stored = offered ?? made
  const before = saidOf(made)
  const isNew = ([name, said]: [string, unknown]) => !same(before[name as keyof Value] ?? null, said ?? null)
  const news = Object.fromEntries(Object.entries(value).filter(isNew))
  if (made && !Object.keys(news).length) return stored!.deleted ? 'removed' : 'same'
  const import_hash = JSON.stringify({ ...before, ...value })
  // only one value stands for a line
  if (made && made !== stored) EnumerationValues.update(made._id, { $set: { import_hash: null } })
  if (!stored) EnumerationValues.insert({ ...value, import_hash, enumeration_id })
  else EnumerationValues.update(stored._id, { $set: { ...news, import_hash, deleted: null } })
  if (!stored || stored.deleted) return 'added'
  return Object.entries(news).every(([name, now]) => same(stored[name as keyof Value], now)) ? 'same' : 'changed'
}
