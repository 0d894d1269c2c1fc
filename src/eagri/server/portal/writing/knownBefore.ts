import { addDays, dayOf, startOfDay } from '../../../../core/data/dates.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import type { LandBlock } from '../../../data/landBlocks.ts'
import type { PortalBlock } from '../portal.ts'

const hectares = ({ VYMERA }: LandArea) => Number(VYMERA) || 0

/**
 * Versions tell past seasons what the block had then, under whatever number. An account may tell the present alone, or what
 * was since the block was numbered anew; since when it has another size, the public register may not say.
 */
function versionsWith({ record, versions }: PortalBlock, { land_area, land_area_hist }: LandBlock) {
  const { GEOMETRIE: _, ...alone } = land_area ?? {}
  const { IDDPB, ZKOD, CTVEREC } = alone
  // lists compare the codes that the block has now
  const known = (land_area_hist ?? [alone]).map((version): LandArea => ({ ...version, IDDPB, ZKOD, CTVEREC }))
  const last = known.at(-1)
  if (!last?.PLATNOSTOD) return versions ?? land_area_hist
  const began = dayOf(last.PLATNOSTOD)
  const isAlike = hectares(last) === hectares(record)
  const since = dayOf(versions?.[0]?.PLATNOSTOD ?? record.PLATNOSTOD ?? (isAlike ? began : new Date()))
  if (!versions && isAlike && since === began) return land_area_hist && known
  const earlier = known.filter(({ PLATNOSTOD }) => dayOf(PLATNOSTOD) < since)
  const former = earlier.pop()
  // of what came from a file nobody knows since when it holds
  if (!former) return versions
  const until = dayOf(addDays(startOfDay(since), -1))
  return [
    ...earlier,
    { ...former, PLATNOSTDO: until },
    ...(versions ?? [{ ...last, VYMERA: record.VYMERA!, PLATNOSTOD: since }]),
  ]
}

/** What was off the farm's list for a time wasn't its land then, though the block itself was there. */
function onlyOwn(versions: readonly LandArea[], { land_area_hist = [], archived }: LandBlock): LandArea[] {
  const later = versions.at(-1)
  return versions.map(version => {
    const began = dayOf(version.PLATNOSTOD)
    const known = land_area_hist.find(({ PLATNOSTOD }) => dayOf(PLATNOSTOD) === began)
    const ends = [version.PLATNOSTDO, known?.PLATNOSTDO, archived].map(end => (end ? dayOf(end) : ''))
    const [first] = ends.filter(end => end && end >= began).sort()
    return version === later || !first ? version : { ...version, PLATNOSTDO: first }
  })
}

/** The registry tells today's land use alone, and past years go by what it was then. */
function withFormerUse({ record, versions = [] }: PortalBlock, known: LandArea = {}): LandArea {
  const uses = [known.former_use, ...versions.map(({ KULTURA }) => KULTURA), known.KULTURA]
  const former_use = record.KULTURA && uses.findLast(use => !!use && use !== record.KULTURA)
  if (!former_use) return record
  // a block that is measured or numbered anew may date its use anew, which has gone on
  const before = [...versions, known].filter(({ KULTURA }) => !!KULTURA)
  const since = before.findLastIndex(({ KULTURA }) => KULTURA !== record.KULTURA) + 1
  const [KULTURAOD] = [record, ...before.slice(since)].flatMap(each => each.KULTURAOD ?? []).sort()
  return { ...record, former_use, ...(KULTURAOD && { KULTURAOD }) }
}

export function withVersions(given: PortalBlock, before: LandBlock | undefined): PortalBlock {
  const told = before ? versionsWith(given, before) : given.versions
  const versions = before && told ? onlyOwn(told, before) : told
  const block = { ...given, ...(versions && { versions }) }
  return { ...block, record: withFormerUse(block, before?.land_area) }
}

/** The map names the land use in words of its own, without the code that crops and reports go by. */
function landUseOf(record: LandArea, known: LandArea): LandArea {
  const isCoded = !!record.KULTURA || !!record.KULTURAID
  const { KULTURA, KULTURAID, KULTURANAZEV, KULTURAOD } = isCoded || !known.KULTURA ? record : known
  const use = { KULTURA, KULTURAID, KULTURANAZEV, KULTURAOD }
  return Object.fromEntries(Object.entries(use).filter(([, value]) => value !== undefined))
}

/**
 * The public register says less of a block than the farm's own account does: what it doesn't know stays as the farm has
 * it. Whose the land is, is never taken over from before.
 */
export function withKnown(given: PortalBlock, before: LandBlock | undefined): PortalBlock {
  if (!before?.land_area) return given
  const { record } = given
  const { customer: _, UZIVATEL, ...known } = before.land_area
  for (const key of ['KULTURA', 'KULTURAID', 'KULTURANAZEV', 'KULTURAOD']) delete known[key]
  const isSameUser = !!UZIVATEL && (record.UZIVATEL?.IDUZIVATELE ?? UZIVATEL.IDUZIVATELE) === UZIVATEL.IDUZIVATELE
  const user = isSameUser ? { ...UZIVATEL, ...record.UZIVATEL } : record.UZIVATEL
  const land = { ...known, ...record, ...landUseOf(record, before.land_area), ...(user && { UZIVATEL: user }) }
  const block = { ...withVersions(given, before), record: land }
  return { ...block, record: withFormerUse(block, before.land_area) }
}
