import { dayOf } from '../../../core/data/dates.ts'
import { orProj4 } from '../../../core/data/geometry/index.ts'
import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import { currentCaller, Failure, latinise, ownedWhere, t } from '../../../platform/data.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import type { SoilPoint } from '../../data/portalAnswers.ts'
import type { ParcelOverlap } from '../../data/schemas/landBlocks.ts'
import { type Portal, type PortalAccount, portalFailure } from '../portal/portal.ts'
import { type Element, having, Refusal } from './answers.ts'
import { blockOf } from './blocks.ts'
import { askMinistry } from './client.ts'
import type { Question } from './envelope.ts'

const UNKNOWN = '0'
const IN_FORCE = '4'
/** Groups of data that the farm's records have a place for. */
const groups = ['ZAKLAD', 'KATUZE', 'ZEMPARCELY', 'OPVZ', 'EROZE2G']

const aboutSender =
  /podpis|token|hash|klic|hesl|prihla|autenti|autori|opravnen|odesilatel|uzivatel|subjekt|signature|password|login|user/
const aboutOutage = /odstavk|mimo provoz|nedostupn|udrzb|docasn|pretizen|pozdeji/

/** How refusals are worded isn't documented. Who is told of a wrong key during an outage would change a good one. */
function isOfSender(error: unknown): boolean {
  if (!(error instanceof Refusal)) return false
  const said = latinise(error.message).toLowerCase()
  return aboutSender.test(said) && !aboutOutage.test(said)
}

/** The cheapest question that needs an account. The ministry doesn't say which part of an account it has refused. */
async function check(account: PortalAccount): Promise<void> {
  if (!account.username) throw portalFailure('username')
  if (!account.key) throw portalFailure('missingWsKey')
  if (!/^\d+$/.test(account.subjectId)) throw portalFailure('subjectId')
  const answer = await askMinistry('LPI_GKN01B', { GETDATA: '0' }, account).catch((error: unknown) => {
    if (isOfSender(error)) throw portalFailure('password')
    if (error instanceof Refusal) console.error('The ministry refuses to check an account:', error.message)
    throw portalFailure('general')
  })
  if (having(answer, 'STATUS')[0]?.STATUS === UNKNOWN) throw portalFailure('subjectId')
}

/** A wrong account and a broken portal end an update; a single question that has no answer only leaves out its block. */
async function ask(service: string, question: Question, account: PortalAccount): Promise<Element> {
  try {
    return await askMinistry(service, question, account)
  } catch (error) {
    await check(account)
    const said = error instanceof Refusal && error.message.slice(0, 300)
    throw new Failure(502, said ? t('eagri.update.registrySays', { said }) : 'eagri.update.registrySilent')
  }
}

interface BlockCode {
  CTVEREC?: string
  ZKOD?: string
}
const codeOf = ({ CTVEREC, ZKOD }: BlockCode) => `${CTVEREC} ${ZKOD}`

interface State extends BlockCode {
  IDDPB: string
  PLATNOSTOD?: string
}

/** On the day of a change the register gives a block twice, as it was and as it is, each with an id of its own. */
function newestOf(blocks: readonly State[]): string[] {
  const inTime = [...blocks].sort(({ PLATNOSTOD: one = '' }, { PLATNOSTOD: other = '' }) => one.localeCompare(other))
  const states = inTime.map(block => [block.CTVEREC && block.ZKOD ? codeOf(block) : block.IDDPB, block.IDDPB] as const)
  return [...new Map(states).values()]
}

type ParcelsByPlace = ReadonlyMap<string, readonly ParcelOverlap[]>

async function askForParcels(account: PortalAccount): Promise<ParcelsByPlace | undefined> {
  try {
    const answer = await ask('LPI_GKN01B', { GETDATA: '1', STAVID: IN_FORCE }, account)
    const blocks = having<BlockCode & { PREKRYVPARKN: OneOrMany<ParcelOverlap> }>(answer, 'PREKRYVPARKN')
    // all land lies on some parcel
    if (!blocks.length) throw new Error('The answer names none')
    return new Map(blocks.map(block => [codeOf(block), asList(block.PREKRYVPARKN)]))
  } catch (error) {
    // land is of use without them, and what the farm has of them stays until the next update
    console.error('The parcels under a farm’s blocks are missing:', error)
    return undefined
  }
}

const keptFor = 10 * 60_000
const parcels = new Map<string, ReturnType<typeof askForParcels>>()

/** One answer holds the parcels under all blocks, so an update asks for them once. */
function parcelsOf(account: PortalAccount): ReturnType<typeof askForParcels> {
  const asker = JSON.stringify(account)
  const known = parcels.get(asker) ?? askForParcels(account)
  if (!parcels.has(asker)) setTimeout(() => parcels.delete(asker), keptFor).unref()
  parcels.set(asker, known)
  return known
}

interface SampledBlock extends BlockCode {
  AZPBOD: OneOrMany<Omit<SoilPoint, 'geometry'> & { SOURADNICEX: string; SOURADNICEY: string }>
}

/** The ministry names the sampled blocks by their place alone. */
function sampled({ AZPBOD, ...place }: SampledBlock) {
  const { CTVEREC = '', ZKOD = '' } = place
  const block = EagriLandAreas.findEagriLandAreaByCodeSquareUser(ZKOD, CTVEREC, currentCaller().user)
  const points = asList(AZPBOD).map(({ SOURADNICEX, SOURADNICEY, ...point }): SoilPoint => {
    // all of the country lies further south of the grid's origin than west of it
    const [west = NaN, south = NaN] = [SOURADNICEX, SOURADNICEY]
      .map(Number)
      .map(Math.abs)
      .sort((a, b) => a - b)
    return { ...point, geometry: orProj4.jstskToWgs84(south, west) }
  })
  return { ...(block?.land_area?.IDDPB && { IDDPB: block.land_area.IDDPB }), AZPBOD: points }
}

/** What the ministry's services tell a farm with its own account. */
export const ownLand: Omit<Portal, 'search' | 'blocksOf'> = {
  check,
  async blockIds(account) {
    await check(account)
    parcels.delete(JSON.stringify(account))
    const today = dayOf(new Date())
    const question = { GETDATA: '1', DATOD: today, DATDO: today, TYPDATAKOD: 'ZAKLADMIN' }
    const blocks = having<State>(await ask('LPI_GDP11B', question, account), 'IDDPB')
    const known = ownedWhere({ archived: null, 'land_area.customer': { $ne: 1 } })
    // it may as well be a fault of the register, and the farm would lose all of its land
    if (!blocks.length && EagriLandAreas.findOne(known)) throw new Failure(502, 'eagri.update.noBlocks')
    return newestOf(blocks)
  },
  async block(account, id) {
    const answer = await ask('LPI_DDP01B', { GETDATA: '1', IDDPB: id, TYPDATAKOD: groups }, account)
    const block = blockOf(id, having(answer, 'IDDPB'))
    if (!block) throw new Failure(502, 'eagri.update.registrySilent')
    const known = await parcelsOf(account)
    return { ...block, ...(known && { parcels: known.get(codeOf(block.record)) ?? [] }) }
  },
  async soilTests(account) {
    const answer = await ask('LPI_AZP01C', { GETDATA: '1' }, account)
    const blocks = having<SampledBlock>(answer, 'AZPBOD')
    return { item: { ZAVAZEK: { PUDNIBLOK: blocks.map(sampled) } } }
  },
  // No service tells of organisms by cadastral area, and how single works are handed over isn't described.
  hasHarmfulOrganisms: () => Promise.reject(new Failure(501, 'common.serviceOff')),
  report: () => Promise.reject(new Failure(501, 'eagri.export.notConnected')),
}
