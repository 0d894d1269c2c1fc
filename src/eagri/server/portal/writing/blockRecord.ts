import { type Day, dayOf } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { soundOutline } from '../../../../fields/data/outlineCheck.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { leavingBlock } from '../../../../fields/data/pastLand.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { boxed, sharedHectares } from '../../../../fields/data/sharedLand.ts'
import { ownedWhere, same, type Selector, t } from '../../../../platform/data.ts'
import { EagriLandAreas, type LandBlock } from '../../../data/landBlocks.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import { isSameLand, isWithin, reaches } from '../../landBlocks/landUnder.ts'
import { outlineIn } from '../../landBlocks/outlines.ts'
import type { PortalBlock } from '../portal.ts'

// The farm's own copy of a block: its number, outline, hectares and former versions.

export interface MeasuredBlock extends PortalBlock {
  polygon: Land
  /** When the register's record of it began, if that says. */
  since?: Day | undefined
  /** The same of the record that the farm had before. */
  sinceBefore?: Day | undefined
  /** The register had taken it off the farm's list, and no update has brought it into fields since. */
  isLeasedAnew?: boolean
  /** When an update found that it was off the list, if the fields have not followed its return yet. */
  lost?: Date | null | undefined
}

export const hectaresOf = (record: LandArea) => Number(record.VYMERA) || 0

/** The block's outline. Without it, or without hectares, the farm keeps the block that it has. */
export function mustBeMeasured(record: LandArea): Land {
  const outline = outlineIn(record)
  if (!record.IDDPB || !outline) throw new Error(t('eagri.update.log.noOutline'))
  // half a record would leave the field without its hectares
  if (!hectaresOf(record)) throw new Error(t('eagri.update.log.noSize'))
  return soundOutline(outline)
}

/**
 * The registry may give a block another id with each change, and another code too. The place stays known by its square and
 * code, or by its land: all that the farm has there, fields of the past too, follows the new id.
 */
export function followNewId({ record, versions }: PortalBlock, outline?: Land, registered?: ReadonlySet<string>): void {
  const { IDDPB, ZKOD, CTVEREC } = record
  const isKnown = () => !!EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB!)
  if (!IDDPB || !ZKOD || !CTVEREC || isKnown()) return
  const codes = { 'land_area.IDDPB': IDDPB, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC }
  // whose it is comes with the rest of the record
  const { UZIVATEL: _, ...numbered } = record
  function follow(there: Selector): void {
    EagriLandAreas.update(ownedWhere(there), { $set: codes }, { multi: true })
    for (const field of Fields.find(ownedWhere(there)).fetch())
      Fields.update(field._id, { $set: { ...codes, ...leavingBlock(field, numbered) } })
  }
  follow({ 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, 'land_area.IDDPB': { $ne: null } })
  if (!outline || isKnown()) return
  // its neighbour may have been as large since the same day
  const hectaresThere = ({ polygon }: Readonly<LandBlock>) => sharedHectares(boxed(polygon!), boxed(outline))
  const gone = { 'land_area.IDDPB': { $nin: [...(registered ?? []), null] } }
  const [former] = EagriLandAreas.find(ownedWhere(gone))
    .frozen()
    .filter(
      ({ land_area, polygon }) =>
        polygon && (isSameLand(polygon, outline) || (isOneOf(versions, land_area!) && reaches(polygon, outline))),
    )
    .sort(
      (one, other) =>
        Number(other.archived ?? Infinity) - Number(one.archived ?? Infinity) ||
        hectaresThere(other) - hectaresThere(one),
    )
  if (former) follow({ 'land_area.IDDPB': former.land_area!.IDDPB! })
}

/** Whether the register tells what the farm knows of a block as the past of another one. */
const isOneOf = (versions: readonly LandArea[] = [], known: LandArea): boolean =>
  versions.some(
    version => dayOf(version.PLATNOSTOD) === dayOf(known.PLATNOSTOD) && hectaresOf(version) === hectaresOf(known),
  )

export const isLeasedAnew = (outline: Land, before: LandBlock | undefined): boolean =>
  !!before?.archived || (!!before?.leased && isWithin(outline, before.leased.polygon))

/** Gives what has changed in the words of the log; what is so already stays. */
export function writeRecord(block: MeasuredBlock, before: LandBlock | undefined): string {
  const { record, versions, name, polygon, parcels } = block
  const values = {
    land_area: record,
    polygon,
    size: hectaresOf(record),
    ...(name && { name }),
    ...(versions && { land_area_hist: [...versions] }),
    ...(parcels && { kn: { PUDNIBLOK: { PREKRYVPARKN: [...parcels] } } }),
  }
  if (!before) {
    EagriLandAreas.insert({ ...values, last_updated: new Date() })
    return t('eagri.update.log.newBlock')
  }
  const isCurrent = Object.keys(values).every(key => same(before[key as keyof typeof before], values[key as never]))
  if (isCurrent && !before.archived) return ''
  EagriLandAreas.update(before._id, { $set: { ...values, archived: null, last_updated: new Date() } })
  return t('eagri.update.log.changedBlock')
}

/** How the farmer is told of a field. */
export const fieldShortly = ({ name = t('fields.list.unnamed'), size: hectares = 0 }: Field): FieldLeft => ({
  name,
  hectares,
})

export const nameOfBlock = ({ IDDPB }: LandArea) => EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB!)?.name

/** How the farmer is told of a block, or of some of its hectares. */
export const shortly = (
  { name, record }: Pick<PortalBlock, 'name' | 'record'>,
  hectares = hectaresOf(record),
): FieldLeft => ({
  name: [name, `${record.ZKOD} ${record.CTVEREC}`].filter(Boolean).join(', '),
  hectares,
})
