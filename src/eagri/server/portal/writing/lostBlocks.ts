import { addDays, type Day, dayOf, startOfDay } from '../../../../core/data/dates.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere, same, t } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { AppLogsModel } from '../../../data/portal/appLogs.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import { onBlocks, type OwnBlocks, tomorrow } from '../../landBlocks/landUnder.ts'
import { fieldShortly } from './blockRecord.ts'
import { ownLand } from './whoseLand.ts'

// Blocks that the farm no longer has in the registry, and the fields that stay on them.

/** Whose the blocks are; also of an update that a restart has cut off after its last block. */
export function registryUserOf(ids: readonly string[]): string | undefined {
  const own = { 'land_area.IDDPB': { $in: [...ids] }, 'land_area.customer': { $ne: 1 } }
  const block = EagriLandAreas.findOne(ownedWhere({ ...own, 'land_area.UZIVATEL.IDUZIVATELE': { $ne: null } }))
  return block?.land_area?.UZIVATEL?.IDUZIVATELE
}

/** Land of this user on other blocks than these. */
const notOn = (ids: readonly string[], registryUser: string) => ({
  ...ownLand,
  'land_area.UZIVATEL.IDUZIVATELE': registryUser,
  'land_area.IDDPB': { $nin: [...ids, null] },
})

/** Such blocks leave the farm's list; work that was written down on their fields stays. */
export function* archiveLostBlocks(ids: readonly string[], registryUser: string): Generator<() => void> {
  const lost = EagriLandAreas.find(ownedWhere(notOn(ids, registryUser)), { fields: { land_area: 1 } }).fetch()
  for (const { _id, land_area } of lost)
    yield () => {
      EagriLandAreas.update(_id, { $set: { archived: new Date() } })
      AppLogsModel.noteImport(t('eagri.update.log.lostBlock'), land_area)
    }
}

/** Only the farmer knows whether he has given up the land of these fields, so he is told of them and ends them himself. */
export function* fieldsOfLostBlocks(
  ids: readonly string[],
  blocks: OwnBlocks,
  registryUser: string,
  lost: FieldLeft[],
): Generator<() => void> {
  const there = ownedWhere({ ...notOn([], registryUser), ...overlapping(tomorrow()) })
  for (const field of Fields.find(there, { sort: { name: 1 } }).fetch())
    yield () => {
      if (ids.includes(field.land_area!.IDDPB!) && !isGivenUp(field, blocks)) return
      const until = lastDayBefore(field, blocks)
      lost.push({ field: field._id, ...fieldShortly(field), ...(until && { until }) })
    }
}

/** The farm still has the field's block, but without the part on which the field was made. */
function isGivenUp({ polygon, land_area }: Field, blocks: OwnBlocks): boolean {
  const whole = blocks.get(land_area!.IDDPB!)
  return !!polygon && !!whole && !same(whole.polygon, polygon) && !onBlocks(polygon, blocks).length
}

/** The last day on which the registry had the field's land as it was. */
export function lastDayBefore({ polygon, valid_from, land_area }: Field, blocks: OwnBlocks): Day | undefined {
  const iddpb = land_area?.IDDPB ?? ''
  // what came over its border while its own block was there has not ended it
  const gone = blocks.has(iddpb) ? undefined : EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)?.land_area
  const known = [dayOf(valid_from), dayOf(gone?.PLATNOSTOD)]
  const began = (polygon ? onBlocks(polygon, blocks) : []).map(({ record }) => dayOf(record.PLATNOSTOD))
  const [first] = began.filter(day => known.every(before => day > before)).sort()
  return first && dayOf(addDays(startOfDay(first), -1))
}
