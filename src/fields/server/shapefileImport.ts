import { dayOf } from '../../core/data/dates.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { Failure, latinise, owned, ownedWhere, t } from '../../platform/data.ts'
import { answer, fileData, job, transact } from '../../platform/server.ts'
import { Fields } from '../data/fields.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { soundOutline, storedHectares } from '../data/outlineCheck.ts'
import { ParcelFiles } from '../data/parcelFiles.ts'
import { importParcelFiles, type ParcelImport, parcelTemplates, SHAPEFILE_IMPORT } from '../data/shapefileImport.ts'
import { LandThere } from './landThere.ts'
import { readShapefile, type Shape } from './shapefile.ts'

interface Asked {
  fileId: string
  source: string
  convertSjtskToWgs84: boolean
  templateName: string
  encoding: string
}
type Reached = Pick<ParcelImport, 'done' | 'created' | 'faults'>

/**
 * Milliseconds for the rows that are written together, with how far the import has come: after a restart none comes twice,
 * and everybody else waits no longer than this.
 */
const PORTION = 60
const MOST_FAULTS = 100

const tell = (fileId: string, progress: ParcelImport) =>
  ParcelFiles.documents.update(fileId, { $set: { 'meta.import': progress } })
const from = (fileId: string) => ({ name: SHAPEFILE_IMPORT, id: fileId })

function insert({ geometry, properties }: Shape, { fileId, source, templateName }: Asked, land: LandThere): void {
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
  // a strip along the border is a matter of measuring; with more the farm would count its land twice
  const there = land.under(polygon)
  if (there.hectares > size / 2) throw new Failure(501, t('fields.import.taken', { name: there.names.join(', ') }))
  Fields.insert({
    ...(name && { name, name_na: latinise(name) }),
    polygon,
    size,
    land_area,
    source: from(fileId),
    valid_from: new Date(),
    last_update: new Date(),
  })
  land.add(polygon, name)
}

function take(shapes: readonly Shape[], asked: Asked, before: Reached, land: LandThere): Reached {
  const next = { ...before, faults: [...before.faults] }
  const end = performance.now() + PORTION
  while (next.done < shapes.length && performance.now() < end) {
    const shape = shapes[next.done++]!
    try {
      insert(shape, asked, land)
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
    const land = await LandThere.read()
    while (reached.done < shapes.length) {
      if (running.stopped()) return
      reached = transact(() => {
        const next = take(shapes, asked, reached, land)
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
