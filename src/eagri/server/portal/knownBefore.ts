import { addDays, dayOf, startOfDay } from '../../../core/data/dates.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import type { LandBlock } from '../../data/landBlocks.ts'
import type { PortalBlock } from './portal.ts'

const hectares = ({ VYMERA }: LandArea) => Number(VYMERA) || 0

/** Versions tell past seasons what the block had then. Since when it has another size, the public register may not say. */
function versionsWith(record: LandArea, { land_area, land_area_hist }: LandBlock): readonly LandArea[] | undefined {
  const { GEOMETRIE: _, ...alone } = land_area ?? {}
  const known = land_area_hist ?? [alone]
  const last = known.at(-1)
  if (!last?.PLATNOSTOD || hectares(last) === hectares(record)) return land_area_hist
  const began = dayOf(last.PLATNOSTOD)
  const since = dayOf(record.PLATNOSTOD ?? new Date())
  // of what came from a file nobody knows since when it holds
  if (since < began) return undefined
  if (since === began) return [...known.slice(0, -1), { ...last, VYMERA: record.VYMERA! }]
  const ended = { ...last, PLATNOSTDO: dayOf(addDays(startOfDay(since), -1)) }
  return [...known.slice(0, -1), ended, { ...last, VYMERA: record.VYMERA!, PLATNOSTOD: since }]
}

/** The farm's own account may tell the present alone too. */
export function withVersions(given: PortalBlock, before: LandBlock | undefined): PortalBlock {
  const versions = given.versions ?? (before && versionsWith(given.record, before))
  return { ...given, ...(versions && { versions }) }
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
  return { ...withVersions(given, before), record: land }
}
