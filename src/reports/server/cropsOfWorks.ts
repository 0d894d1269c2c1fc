/*
 * Tells which crops carry the works begun in a period, so that their costs can be put on them. The
 * caller's fields go through historyOf, and what stood on each of them is turned into rows of one
 * crop on one piece of land, with the id of each work and the number left of it.
 */
import { isEntered } from '../../crops/data/meadows.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { addUnder, currentCaller, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type CropOfWorks, CropsOfWorksApi } from '../data/cropsOfWorks.ts'
import { countsHere } from '../data/activitiesUnderCrops.ts'
import { periodOf } from '../data/periods.ts'
import { asSown, historyOf } from './landHistory.ts'

answer(CropsOfWorksApi.getCropsOfWorks, async ({ dateFrom, dateTo }) => {
  currentCaller().unblock()
  const fields = Fields.find(ownedWhere(), { fields: { polygon: 0 } }).frozen()
  const begun = { from_date: { $gte: dateFrom, $lte: dateTo } }
  const { lineage, standsOn } = await historyOf(fields, periodOf({ from: dateFrom, to: dateTo }), begun)
  return lineage.fields.flatMap(({ _id }) =>
    standsOn(_id).flatMap(({ growing, works }): CropOfWorks[] => {
      // What grows without an entered crop gives no row, so its works are charged to nobody.
      if (!isEntered(growing.crop)) return []
      const onLand = new Map<string, [string, number][]>()
      for (const { activity, land, left } of works.filter(countsHere)) addUnder(onLand, land._id, [activity._id, left])
      const { _id, crop_id, crop_name, valid_from, valid_to } = asSown(growing)
      const crop = { _id, crop_id, crop_name, valid_from, valid_to }
      // A crop on several pieces of land gets a row for each, and one without works that count
      // gets none, since its map stays empty.
      return [...onLand].map(([land_area_id, works]) => ({ ...crop, land_area_id, works }))
    }),
  )
})
