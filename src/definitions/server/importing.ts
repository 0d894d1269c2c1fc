import { createHash } from 'node:crypto'
import { AppLogsModel } from '../../eagri/data/portal/appLogs.ts'
import { Failure, ownedAlive, same, unauthorized, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { route, transact } from '../../platform/server.ts'
import { type Enumeration, Enumerations, type EnumerationValue, EnumerationValues } from '../data/enumerations.ts'
import { IMPORT, type Imported } from '../data/importing.ts'
import { valueSchemas } from '../data/schemas/enumerations.ts'
import { keyOf, type Value, valuesIn } from './fileRows.ts'
import { textOf } from './fileText.ts'

const LARGEST = 5 * 1024 * 1024
const tooLarge = () => {
  throw new Failure(413, 'common.fileTooLarge')
}

route('POST', IMPORT, 'signedIn', async (request, reply) => {
  if (!userIsInRoleOrIsCompanyAdmin('enumerations.edit')) throw unauthorized()
  let data: Buffer | undefined
  let id: unknown
  for await (const part of request.parts({ limits: { fileSize: LARGEST, files: 1, fields: 5 } })) {
    if (part.type === 'file') data = await part.toBuffer().catch(tooLarge)
    else if (part.fieldname === 'enumerationId') id = part.value
  }
  const enumeration = typeof id === 'string' && Enumerations.findOne(ownedAlive(id))
  if (!enumeration) throw new Failure(404, 'definitions.enumerations.gone')
  const imported = importValues(enumeration, textOf(data ?? Buffer.alloc(0)))
  const { added, changed, same, removed, refused } = imported
  const outcome = { added, changed, refused: refused.length }
  AppLogsModel.log(enumeration.name, AppLogsModel.TYPE.ENUMERATION_VALUES_IMPORT, outcome)
  // a file of which nothing could be used hasn't been imported
  return reply.code(added + changed + same + removed ? 200 : 422).send(imported)
})

/** What the file says as the last time leaves a value as the farm has written it since, or has taken it off the list. */
export function importValues(enumeration: Enumeration, text: string): Imported {
  const { values, ...told } = valuesIn(enumeration.adapter, text)
  const imported: Imported = { added: 0, changed: 0, same: 0, removed: 0, ...told }
  const key = keyOf(enumeration.adapter)
  transact(() => {
    const stored = EnumerationValues.find({ enumeration_id: enumeration._id }).fetch()
    // of two with one code the one that is still offered counts
    const known = new Map([...stored.filter(isGone), ...stored.filter(value => !isGone(value))].map(v => [v[key], v]))
    for (const value of values) imported[write(enumeration, known.get(value[key]), value)]++
  })
  return imported
}
const isGone = ({ deleted }: EnumerationValue) => !!deleted

function write(
  { _id: enumeration_id, adapter }: Enumeration,
  stored: EnumerationValue | undefined,
  value: Value,
): 'added' | 'changed' | 'same' | 'removed' {
  const names = Object.keys(valueSchemas[adapter].fields) as (keyof Value)[]
  const fields = Object.fromEntries(names.map(name => [name, value[name]]))
  const import_hash = createHash('sha256')
    .update(JSON.stringify(Object.values(fields)))
    .digest('base64url')
  if (stored?.import_hash === import_hash) return isGone(stored) ? 'removed' : 'same'
  if (!stored) EnumerationValues.insert({ ...value, enumeration_id, import_hash })
  else EnumerationValues.update(stored._id, { $set: { ...fields, import_hash, deleted: null } })
  if (!stored || isGone(stored)) return 'added'
  return names.every(name => same(stored[name], value[name])) ? 'same' : 'changed'
}
