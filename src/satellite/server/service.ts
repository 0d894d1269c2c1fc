import { Companies } from '../../accounts/data/companies.ts'
import type { Day } from '../../core/data/dates.ts'
import type { Land } from '../../core/data/geometry/index.ts'
import { currentCaller } from '../../platform/data.ts'
import { service, unseal } from '../../platform/server.ts'
import { copernicus } from './copernicus.ts'
import type { Kind } from './kinds.ts'
import { sampleSatellite } from './sample.ts'

/** What is asked of a service that watches land from above. */
export interface Satellite {
  /** Those it makes, the most wanted first. */
  kinds: readonly Kind[]
  /** Days on which the land could be seen, both ends included. */
  clearDays(land: Land, from: Day, to: Day): Promise<Day[]>
  /** A PNG that fills the box around the land. */
  picture(land: Land, day: Day, kind: Kind): Promise<Buffer>
}

function connection(): Satellite | undefined {
  const account = Companies.findUserCompany(currentCaller().userId)?.profile?.integrations?.copernicus
  const { enabled, client_id, password } = account ?? {}
  return enabled && client_id && password ? copernicus({ id: client_id, secret: unseal(password) }) : undefined
}

export const theSatellite = service<Satellite>('satellite', {
  title: 'satellite.service',
  real: connection,
  sample: sampleSatellite,
  lacks: 'satellite.notConnected',
})
