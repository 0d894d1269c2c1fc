import { ownerOfFarm } from '../../../../accounts/data/farmOwner.ts'
import { type Day, dayOf } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere, same } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import { companiesOf, isEagriFilledIn } from '../../../data/portal/portalAccounts.ts'
import { onBlocks, type OwnBlocks, reaches, tomorrow } from '../../landBlocks/landUnder.ts'
import { fieldShortly } from './blockRecord.ts'
import { lastDayBefore, lastDayBeforeAll } from './lostBlocks.ts'
import { outlinesOf } from './partOfBlock.ts'
import { landOf, ownLand } from './whoseLand.ts'

// Fields that stay on blocks which the farm no longer has. Only the farmer knows whether he has given up their land, so he
// is told of them, and until when he had it, and ends them himself.

export function* fieldsOfLostBlocks(blocks: OwnBlocks, lost: FieldLeft[]): Generator<() => void> {
  const named = { 'land_area.IDDPB': { $ne: null }, 'land_area.UZIVATEL.IDUZIVATELE': { $ne: null } }
  const there = ownedWhere({ ...ownLand, ...named, ...overlapping(tomorrow()) })
  for (const field of Fields.find(there, { sort: { name: 1 } }).fetch())
    yield () => {
      if (blocks.has(field.land_area!.IDDPB!) && !isGivenUp(field, blocks)) return
      const { isAllThere, gone } = landLost(field, blocks)
      const until = isAllThere ? lastDayBefore(field, blocks) : lastDayWith(gone, field, blocks)
      // one that he has made of a lost field since can't end before it
      const isThen = until && until >= dayOf(field.valid_from)
      lost.push({ field: field._id, ...fieldShortly(field), ...(isThen && { until }) })
    }
}

/** The farm still has the field's block, but without the part on which the field was made. */
function isGivenUp({ polygon, land_area }: Field, blocks: OwnBlocks): boolean {
  const whole = blocks.get(land_area!.IDDPB!)
  return !!polygon && !!whole && !same(whole.polygon, polygon) && !onBlocks(polygon, blocks).length
}

/** What the farm has on no block any more, of a field whose block was maybe only divided. */
function landLost({ polygon }: Field, blocks: OwnBlocks): { isAllThere: boolean; gone?: Land | undefined } {
  const gone = polygon && freeLand(polygon, outlinesOf([...blocks.values()]))
  return { isAllThere: !!polygon && !(gone && reaches(polygon, gone)), gone }
}

/** Whether several firms of the farm load their land, each with an account of its own: what one has lost another may have. */
export function hasOtherFirms(): boolean {
  const blocks = EagriLandAreas.find(ownedWhere(ownLand), { fields: { 'land_area.UZIVATEL': 1 } }).frozen()
  const users = new Set(blocks.flatMap(({ land_area }) => land_area?.UZIVATEL?.IDUZIVATELE ?? []))
  return users.size > 1 || companiesOf(ownerOfFarm()).filter(({ eagri }) => isEagriFilledIn(eagri)).length > 1
}

/** The last day on which the farm had land that it has lost, be it years after the field's own block was divided. */
function lastDayWith(gone: Land | undefined, field: Field, blocks: OwnBlocks): Day | undefined {
  const iddpb = field.land_area!.IDDPB!
  const former = { ...landOf({}), archived: { $ne: null } }
  const last = EagriLandAreas.find(ownedWhere(former), { sort: { archived: -1 } })
    .frozen()
    .find(({ land_area, polygon }) => land_area?.IDDPB === iddpb || (gone && polygon && reaches(gone, polygon)))
  const isOwn = !last || last.land_area?.IDDPB === iddpb
  return (isOwn && lastDayBeforeAll(field, blocks)) || dayOf(last?.archived ?? new Date())
}
