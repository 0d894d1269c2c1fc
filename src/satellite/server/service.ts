import { Companies } from '../../accounts/data/companies.ts'
import { isUnchanged } from '../../eagri/data/portal/portalAccounts.ts'
import type { Day } from '../../core/data/dates.ts'
import type { Land } from '../../core/data/geometry/index.ts'
import { currentCaller } from '../../platform/data.ts'
import { answer, getsSamples, service, unseal } from '../../platform/server.ts'
import { checkSatelliteAccount } from '../data/account.ts'
import { checkAccount, copernicus } from './copernicus.ts'
import type { Kind } from './kinds.ts'
import { sampleSatellite } from './sample.ts'

/** What is asked of a service that watches land from above. */
export interface Satellite {
  /** Those it makes, the most wanted first. */
  kinds: readonly Kind[]
  /** Days on which the land could be seen, both ends included, and those of which the service can't tell yet. */
  clearDays(land: Land, from: Day, to: Day): Promise<{ clear: Day[]; open: Day[] }>
  /** A PNG that fills the box around the land. */
  picture(land: Land, day: Day, kind: Kind): Promise<Buffer>
}

const stored = () => Companies.findUserCompany(currentCaller().userId)?.profile?.integrations?.copernicus

function connection(): Satellite | undefined {
  const { enabled, client_id, password } = stored() ?? {}
  return enabled && client_id && password ? copernicus({ id: client_id, secret: unseal(password) }) : undefined
}

export const theSatellite = service<Satellite>('satellite', {
  title: 'satellite.service',
  real: connection,
  sample: sampleSatellite,
  lacks: 'satellite.notConnected',
})

answer(checkSatelliteAccount, async changes => {
  // an account that is typed for the sample farm is nobody's
  if (getsSamples()) return
  const known = stored()
  const id = changes.client_id ?? known?.client_id
  const isNew = changes.password !== undefined && !isUnchanged(changes.password)
  const secret = isNew ? changes.password : known?.password && unseal(known.password)
  // what is missing is told when it is saved
  if (!id || !secret) return
  currentCaller().unblock()
  await checkAccount({ id, secret })
})
