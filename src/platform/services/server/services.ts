import { answer } from '../../link/server/bodies.ts'
import { Failure } from '../../methods/failure.ts'
import { type Caller, currentCaller, findUser } from '../../rights/caller.ts'
import { samplePeople } from '../../sample/server/sample.ts'
import { settings } from '../../settings/server/settings.ts'
import { getServices, type ServiceState, type Source } from '../services.ts'

interface Given<T> {
  /** Key of its name, as the settings show it. */
  title: string
  /** The connection for the caller's farm; none while a key or an account is missing. */
  real: () => T | undefined
  /** Invented answers, which only the sample farm gets. */
  sample?: T
  /** Key of a sentence: what is missing, and what works without it. */
  lacks: string | (() => string | undefined)
  /** The same where there is a connection: a farm without an account, or a service that has not answered the last time. */
  lacksNow?: () => string | undefined
}

export interface Service<T> {
  /** Who answers the caller's farm. Without a connection it fails with what is missing. */
  (): T
  source(): Source
  /** Another connection takes the place of all, as tests want it. */
  use(connection: T): void
}

const services: (() => ServiceState)[] = []

/** Callers of whom it is known: an import asks for each of its thousands of parcels. */
const known = new WeakMap<Caller, { userId: string; isOfSampleFarm: boolean }>()

/**
 * Whether the caller is to be answered by samples. Land, owners and weather that are invented would spoil the records of a
 * farm that somebody has founded himself. Found out once a call, as his rights are.
 */
export function getsSamples(): boolean {
  if (settings.registers) return settings.registers === 'sample'
  const caller = currentCaller()
  const { userId } = caller
  if (!userId) return false
  const found = known.get(caller)
  if (found?.userId === userId) return found.isOfSampleFarm
  const isOfSampleFarm = isInSampleFarm(userId, caller.user?.companyId)
  known.set(caller, { userId, isOfSampleFarm })
  return isOfSampleFarm
}

const isInSampleFarm = (userId: string, companyId: string | null | undefined): boolean =>
  samplePeople().some(id => id === userId || (!!companyId && findUser(id)?.companyId === companyId))

/**
 * A service beyond this server.
 *
 *     export const thePortal = service<Portal>('portal', { title, real: () => connection(), sample: samplePortal(), lacks })
 *     await thePortal().check(account)
 */
export function service<T>(name: string, { title, real, sample, lacks, lacksNow }: Given<T>): Service<T> {
  let taken: T | undefined
  const find = (): [Source, T | undefined] => {
    if (taken) return ['real', taken]
    if (sample && getsSamples()) return ['sample', sample]
    const connection = real()
    return connection ? ['real', connection] : ['off', undefined]
  }
  const missing = () => (typeof lacks === 'string' ? lacks : lacks())
  services.push(() => {
    const [source] = find()
    const lacking = source === 'real' ? lacksNow?.() : undefined
    const sentence = source === 'off' ? missing() : lacking
    return { name, title, source: lacking ? 'off' : source, ...(sentence && { lacks: sentence }) }
  })
  const now = () => {
    const [, connection] = find()
    if (!connection) throw new Failure(503, missing() ?? 'common.serviceOff')
    return connection
  }
  return Object.assign(now, { source: () => find()[0], use: (connection: T) => void (taken = connection) })
}

answer(getServices, () => services.map(state => state()))
