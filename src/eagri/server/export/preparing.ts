import { createHash } from 'node:crypto'
import type { Activity } from '../../../activities/data/activities.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { addUnder, currentCaller, owned, ownedWhere } from '../../../platform/data.ts'
import { getsSamples } from '../../../platform/server.ts'
import { ActivitiesReportApi, type LandActivitiesRow } from '../../../reports/data/activitiesOnLand.ts'
import { EagriFertilizersNitro } from '../../data/codeLists/fertilizers.ts'
import { EagriPlantsProtections } from '../../data/codeLists/protections.ts'
import { type CropOnField, exportOf, type ExportLookUps } from '../../data/export/applications.ts'
import { ExportList, type PFExport } from '../../data/export/importerApi.ts'
import { countedToday } from './merges.ts'
import { type ReportedApplication, withoutWork } from './reportedApplications.ts'

type Works = readonly Readonly<Activity>[]

/** The caller's own entries: each colleague puts together a list of his own. */
export const myList = () => ({ user_id: currentCaller().userId ?? { $in: [] } })
export const listedIds = () => ExportList.find(myList(), { sort: { created: 1 } }).map(entry => entry.activity_id)

/** The record books know which crop a work counts for: after the harvest it is the next one. */
async function cropsOf(works: Works): Promise<ExportLookUps['crop']> {
  const times = works.map(work => work.from_date.getTime())
  const [from, to] = [new Date(Math.min(...times)), new Date(Math.max(...times))]
  const activityTypes = [...new Set(works.flatMap(({ activity_type }) => activity_type ?? []))]
  const asked = { season: to.getFullYear(), from, to, activityTypes }
  /** `named` is the field of the work where its crop stands with another. */
  const found = new Map<string, { row: LandActivitiesRow; named: string | undefined }[]>()
  for (const row of works.length ? await ActivitiesReportApi.getReport.call(asked) : [])
    for (const { activity_id, formerField, laterField } of row.activities)
      addUnder(found, activity_id, { row, named: formerField ?? laterField })

  const sown = ({ row }: { row: LandActivitiesRow }) => row.crop_from?.getTime() ?? 0
  return (work, field): CropOnField | undefined => {
    const places = (found.get(work._id) ?? []).filter(({ row }) => row.field_crop_id)
    const here = places.filter(({ row, named }) => named === undefined && row.field_id === field._id)
    // a field that was divided or merged has passed its crop on, and late work may be for what grew before that
    const since = here.length ? here : places.filter(({ named }) => named === (field.name ?? ''))
    const [last] = since.sort((one, other) => sown(other) - sown(one))
    return last && { id: last.row.field_crop_id!, name: last.row.crop ?? '' }
  }
}

const byId = <D extends { _id: string }>(documents: readonly D[]) => {
  const found = new Map(documents.map(document => [document._id, document]))
  return (id: string) => found.get(id)
}
const inputsOf = (works: Works, type: string): string[] => [
  ...new Set(
    works.flatMap(({ inputs = [] }) => inputs.flatMap(input => (input.input_type === type && input.input_id) || [])),
  ),
]
/** The sample farm reports to a sample portal, which takes the short lists for the registers. */
const asKnown = <E extends object>(entries: readonly E[]): readonly E[] =>
  getsSamples() ? entries.map(entry => ({ ...entry, is_sample: false })) : entries
const registered = (ids: string[]) => ownedWhere({ _id: { $in: ids } }, true)

type Export = Omit<PFExport, 'takenBack'> & { takenBack: ReportedApplication[] }

export async function prepareExport(): Promise<Export> {
  const { works: counted, gone, former } = countedToday(listedIds())
  const idle = withoutWork(counted)
  // they are named among what is taken back
  const ended = new Set(idle.map(({ work }) => work))
  const works = counted.filter(({ _id, archived }) => !archived || !ended.has(_id))
  const land = new Set(works.flatMap(({ land_areas = [] }) => land_areas.map(({ land_area_id }) => land_area_id)))
  const { rows, ...others } = exportOf(works, gone.filter(id => !ended.has(id)).length, {
    field: byId(Fields.find(owned([...land])).frozen()),
    former,
    crop: await cropsOf(works),
    fertilizer: byId(asKnown(EagriFertilizersNitro.find(registered(inputsOf(works, 'fertilizer'))).frozen())),
    protection: byId(asKnown(EagriPlantsProtections.find(registered(inputsOf(works, 'protection'))).frozen())),
  })
  const version = (row: object) => createHash('sha256').update(JSON.stringify(row)).digest('base64url')
  const kept = new Set(others.kept)
  const takenBack = idle.filter(({ work, application }) => !kept.has(work) && !kept.has(application))
  return { rows: rows.map(row => ({ ...row, version: version(row) })), ...others, takenBack }
}
