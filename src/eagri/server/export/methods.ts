/*
 * Answers the calls for the export list: filling it, showing it, emptying it, preparing its rows
 * and sending them. Preparing gives each row a version, and sending takes those versions back, so
 * it has to come after preparing.
 */
import { Activities } from '../../../activities/data/activities.ts'
import { visible } from '../../../activities/data/rights.ts'
import { currentCaller, Failure } from '../../../platform/data.ts'
import { answer, inPortions, transact } from '../../../platform/server.ts'
import { ExportList, ImporterApi } from '../../data/export/importerApi.ts'
import { listedIds, myList, prepareExport } from './preparing.ts'
import { send } from './sending.ts'
import { nameOfTold } from './reportedApplications.ts'

answer(ImporterApi.AddToImportEPH, async ({ activities }) => {
  const asked = Activities.find(visible({ _id: { $in: activities } }), { fields: { _id: 1 } }).frozen()
  // An empty request passes. Ids that the caller can't see are dropped silently as long as one of
  // them is visible.
  if (activities.length && !asked.length) throw new Failure(404, 'common.notFound')
  const listed = new Set(listedIds())
  for await (const portion of inPortions(asked.filter(({ _id }) => !listed.has(_id))))
    transact(() => {
      for (const { _id } of portion) ExportList.insert({ activity_id: _id })
    })
})
answer(ImporterApi.FindAllActivitiesToExport, () => listedIds().map(activity_id => ({ activity_id })))
answer(ImporterApi.RemoveActivitiesFromExport, () => void ExportList.remove(myList()))

answer(ImporterApi.PrepareEPH, async () => {
  currentCaller().unblock()
  const { takenBack, ...others } = await prepareExport()
  // The record's id serves as its version, and `send` finds the record again by it.
  return { ...others, takenBack: takenBack.map(told => ({ version: told._id, name: nameOfTold(told) })) }
})
answer(ImporterApi.ImportEPH, ({ data: { importType, data } }) => {
  currentCaller().unblock()
  return send(
    importType,
    data.map(row => row.version),
  )
})
