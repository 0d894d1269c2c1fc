/*
 * Issues and withdraws the key by which outside programs reach a farm's data. Key and connection
 * mark change in one transaction, so neither is left without the other.
 */
import { createHash, randomBytes } from 'node:crypto'
import { Companies } from '../../accounts/data/companies.ts'
import { currentCaller, Failure } from '../../platform/data.ts'
import { answer, answersWithKey, transact } from '../../platform/server.ts'
import { PublicApi, PublicKeys } from '../data/publicKeys.ts'

const myCompany = () => currentCaller().user!.companyId!
const connect = (myocto: { enabled: true } | undefined) =>
  Companies.change(myCompany(), { $set: { 'profile.integrations.myocto': myocto, last_update: new Date() } })

answer(PublicApi.enableOrCreate, asked =>
  transact(() => {
    const former = { company_id: myCompany() }
    // another page may show MyOcto as disconnected still: what brings data would stop without a word
    if (!asked?.anew && PublicKeys.findOne(former)) throw new Failure(400, 'people.integrations.hasKey')
    // Removed before the new one goes in, so a farm has one key at a time.
    PublicKeys.remove(former)
    const key = randomBytes(32).toString('base64url')
    // Only the hash is stored; the key itself can't be read again after this answer.
    PublicKeys.insert({ _id: createHash('sha256').update(key).digest('hex') })
    connect({ enabled: true })
    answersWithKey()
    return key
  }),
)

answer(PublicApi.disable, () =>
  transact(() => {
    PublicKeys.remove({ company_id: myCompany() })
    connect(undefined)
  }),
)
