import { addDays, type Day, dayOf, startOfDay } from '../../../../core/data/dates.ts'
import type { Field } from '../../../../fields/data/fields.ts'
import { ownedWhere, t } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { AppLogsModel } from '../../../data/portal/appLogs.ts'
import { onBlocks, type OwnBlocks } from '../../landBlocks/landUnder.ts'
import { ownLand } from './whoseLand.ts'

// Blocks that the farm no longer has in the registry.

/** Whose the blocks are; also of an update that a restart has cut off after its last block. */
export function registryUserOf(ids: readonly string[]): string | undefined {
  const own = { 'land_area.IDDPB': { $in: [...ids] }, 'land_area.customer': { $ne: 1 } }
  const block = EagriLandAreas.findOne(ownedWhere({ ...own, 'land_area.UZIVATEL.IDUZIVATELE': { $ne: null } }))
  return block?.land_area?.UZIVATEL?.IDUZIVATELE
}

/** Ids of all blocks that the farm has: those of this update, and what the last one of each other firm has told. */
export function registeredNow(ids: readonly string[]): ReadonlySet<string> {
  const registryUser = registryUserOf(ids)
  const others = { ...ownLand, 'land_area.UZIVATEL.IDUZIVATELE': { $nin: [registryUser, null] } }
  const known = registryUser ? EagriLandAreas.find(ownedWhere(others), { fields: { land_area: 1 } }).frozen() : []
  return new Set([...ids, ...known.map(({ land_area }) => land_area!.IDDPB!)])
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

/** Since when the registry has the field's land otherwise: on other blocks, or no more on its own. */
function changesOf({ polygon, valid_from, land_area }: Field, blocks: OwnBlocks): Day[] {
  const iddpb = land_area?.IDDPB ?? ''
  const own = blocks.get(iddpb)
  // what came over its border while its own block was there has not ended it
  const gone = own ? undefined : EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)?.land_area
  const known = [dayOf(valid_from), dayOf(gone?.PLATNOSTOD)]
  const there = polygon ? onBlocks(polygon, blocks) : []
  const began = (own && !there.length ? [own] : there).map(({ record }) => dayOf(record.PLATNOSTOD))
  return began.filter(day => known.every(before => day > before)).sort()
}

const dayBefore = (day: Day | undefined) => day && dayOf(addDays(startOfDay(day), -1))

/** The last day on which the registry had the field's land as it was. */
export const lastDayBefore = (field: Field, blocks: OwnBlocks) => dayBefore(changesOf(field, blocks)[0])
/** The same before the latest change: an earlier one may have taken nothing of the land. */
export const lastDayBeforeAll = (field: Field, blocks: OwnBlocks) => dayBefore(changesOf(field, blocks).at(-1))
