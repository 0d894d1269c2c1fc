import { dayOf } from '../../core/data/dates.ts'
import { oturf } from '../../core/data/geometry/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { Failure, latinise, owned, ownedWhere, t } from '../../platform/data.ts'
import { answer, fileData, job, transact } from '../../platform/server.ts'
import { Fields } from '../data/fields.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { soundOutline, storedHectares } from '../data/outlineCheck.ts'
import { ParcelFiles } from '../data/parcelFiles.ts'
import { importParcelFiles, type ParcelImport, parcelTemplates, SHAPEFILE_IMPORT } from '../data/shapefileImport.ts'
import { currentLand } from '../data/validity.ts'
import { readShapefile, type Shape } from './shapefile.ts'

interface Asked {
  fileId: string
  source: string
  convertSjtskToWgs84: boolean
  templateName: string
  encoding: string
}
type Reached = Pick<ParcelImport, 'done' | 'created' | 'faults'>

/** Rows that are written together, with how far the import has come: after a restart none comes twice. */
const PORTION = 50
const MOST_FAULTS = 100

const tell = (fileId: string, progress: ParcelImport) =>
  ParcelFiles.documents.update(fileId, { $set: { 'meta.import': progress } })
const from = (fileId: string) => ({ name: SHAPEFILE_IMPORT, id: fileId })

function insert({ geometry, properties }: Shape, { fileId, source, templateName }: Asked): void {
  if (geometry?.type !== 'Polygon' && geometry?.type !== 'MultiPolygon') throw new Failure(501, 'fields.import.noLand')
  const polygon: Land = soundOutline(geometry)
  const size = storedHectares(polygon)
  const values = new Map(Object.entries(properties).map(([column, value]) => [column.trim().toLowerCase(), value]))
  const template = parcelTemplates[templateName as keyof typeof parcelTemplates]
  const said = (what: keyof typeof template) => {
    const found = template[what].map(column => values.get(column))
    // codes of blocks stand in some tables as numbers
    const texts = found.map(value => (typeof value === 'number' ? String(value) : value))
    return texts.find((value): value is string => typeof value === 'string' && !!value.trim())?.trim()
  }
  const [name, ZKOD, CTVEREC, IDDPB] = [said('name'), said('code'), said('square'), said('iddpb')]
  const land_area = { ...(IDDPB && { IDDPB }), ...(ZKOD && { ZKOD }), ...(CTVEREC && { CTVEREC }) }
  if (source === 'land_areas') {
    const record = { ...land_area, VYMERA: size, STAV: 'UCINNY', PLATNOSTOD: dayOf(new Date()) }
    EagriLandAreas.insert({ polygon, size, ...(name && { name }), land_area: record, source: from(fileId) })
    return
  }
  const there = fieldUnder(polygon, size)
  if (there) throw new Failure(501, t('fields.import.taken', { name: there.name ?? t('fields.list.unnamed') }))
  Fields.insert({
    ...(name && { name, name_na: latinise(name) }),
    polygon,
    size,
    land_area,
    source: from(fileId),
    valid_from: new Date(),
    last_update: new Date(),
  })
}

/** The field that has most of this land already: with both, the farm would count it twice. */
function fieldUnder(polygon: Land, size: number) {
  const [west, south, east, north] = boxOf(polygon)
  return Fields.find(currentLand(), { fields: { name: 1, polygon: 1 } })
    .frozen()
    .find(field => {
      if (!field.polygon) return false
      const box = boxOf(field.polygon)
      if (box[0] > east || box[1] > north || box[2] < west || box[3] < south) return false
      const shared = oturf.intersect(field.polygon, polygon)?.geometry
      return !!shared && storedHectares(shared) > size / 2
    })
}

/** Most fields lie elsewhere, which their corners tell far quicker than their outlines. */
function boxOf({ type, coordinates }: Land): [west: number, south: number, east: number, north: number] {
  const box: [number, number, number, number] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const [x = NaN, y = NaN] of type === 'Polygon' ? coordinates.flat() : coordinates.flat(2)) {
    if (x < box[0]) box[0] = x
    if (y < box[1]) box[1] = y
    if (x > box[2]) box[2] = x
    if (y > box[3]) box[3] = y
  }
  return box
}

function take(shapes: readonly Shape[], asked: Asked, before: Reached): Reached {
  const next = { ...before, faults: [...before.faults] }
  for (const shape of shapes) {
    next.done++
    try {
      insert(shape, asked)
      next.created++
    } catch (fault) {
      // each is judged for itself; the others are taken all the same
      const { reason, message } = fault as Partial<Failure>
      if (next.faults.length < MOST_FAULTS) next.faults.push({ row: next.done, reason: reason ?? message ?? '' })
    }
  }
  return next
}

const importing = job<Asked, Reached>('fields.shapefile', async (asked, running) => {
  let reached: Reached = running.reached ?? { done: 0, created: 0, faults: [] }
  try {
    const data = await fileData(ParcelFiles.name, asked.fileId)
    const shapes = await readShapefile(data, asked.encoding, asked.convertSjtskToWgs84)
    while (reached.done < shapes.length) {
      if (running.stopped()) return
      reached = transact(() => {
        const next = take(shapes.slice(reached.done, reached.done + PORTION), asked, reached)
        running.reach(next)
        tell(asked.fileId, { state: 'running', total: shapes.length, ...next })
        return next
      })
      await new Promise(resolve => setImmediate(resolve)) // others have their turn
    }
    tell(asked.fileId, { state: 'done', total: shapes.length, ...reached })
  } catch (fault) {
    const { reason, message } = fault as Partial<Failure>
    tell(asked.fileId, { state: 'failed', total: reached.done, ...reached, failure: reason ?? message ?? '' })
    throw fault
  }
})

answer(importParcelFiles, asked => {
  const file = ParcelFiles.findOne(owned(asked.fileId))
  if (!file) throw new Failure(404, 'common.notFound')
  const land = asked.source === 'land_areas' ? EagriLandAreas : Fields
  const isThere = land.find(ownedWhere({ 'source.id': asked.fileId, archived: null })).count() > 0
  if (isThere || (file.meta as { import?: ParcelImport }).import?.state === 'running')
    throw new Failure(409, 'fields.import.twice')
  transact(() => {
    tell(asked.fileId, { state: 'running', done: 0, total: 0, created: 0, faults: [] })
    importing.start(asked)
  })
})
