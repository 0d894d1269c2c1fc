import { dayOf } from '../../core/data/dates.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { Failure, latinise, owned, ownedWhere, t } from '../../platform/data.ts'
import {
  answer,
  fileData,
  inTurns,
  job,
  Places,
  type Rows,
  type Running,
  transact,
  turn,
} from '../../platform/server.ts'
import { fieldsWithoutOutline, KnownLand, type LandBelow, namesOfLand } from '../data/countedTwice.ts'
import { Fields } from '../data/fields.ts'
import { landUseOf } from '../data/landUses.ts'
import { judgedOutline, mustHaveLand, storedHectares } from '../data/outlineCheck.ts'
import { ParcelFiles } from '../data/parcelFiles.ts'
import {
  importParcelFiles,
  nameIn,
  type ParcelImport,
  type ParcelTemplate,
  saidIn,
  SHAPEFILE_IMPORT,
} from '../data/shapefileImport.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import { landThere } from './landThere.ts'
import { readShapefile, type Shape } from './shapefile.ts'

type Came = Pick<ParcelImport, 'created' | 'hectares' | 'faults'>
interface Asked {
  fileId: string
  source: string
  templateName: ParcelTemplate
  encoding: string
  since?: Date | undefined
  anyway?: boolean | undefined
  /** What an import of the same file has brought before. */
  earlier?: Came
}
/** Other fields have the land. */
class Taken extends Failure {
  constructor(reason: string) {
    super(501, reason)
  }
}
type Reached = Came & Pick<ParcelImport, 'done'>

/**
 * Milliseconds for the rows that are written together, with how far the import has come: after a restart none comes twice,
 * and everybody else waits no longer than this.
 */
const PORTION = 20
const MOST_FAULTS = 100
/** Corners of other fields with which land is compared while everybody waits. */
const MOST_AROUND = 5000
/** Bytes: even to hand a larger one over would hold up everybody. */
const LARGEST_ARCHIVE = 100 * 2 ** 20

const tell = (fileId: string, progress: ParcelImport) =>
  ParcelFiles.documents.update(fileId, { $set: { 'meta.import': progress } })
const from = (fileId: string) => ({ name: SHAPEFILE_IMPORT, id: fileId })

function isBlockThere({ IDDPB, ZKOD, CTVEREC }: LandArea): boolean {
  const named = [
    ...(IDDPB ? [{ 'land_area.IDDPB': IDDPB }] : []),
    ...(ZKOD && CTVEREC ? [{ 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC }] : []),
  ]
  return !!named.length && !!EagriLandAreas.findOne(ownedWhere({ archived: null, $and: [{ $or: named }] }))
}

/** Brings the land of one row, and answers how much it is. */
function insert(
  { geometry, properties, fault }: Shape,
  { fileId, source, templateName, since, anyway }: Asked,
  land: KnownLand,
  under: Look = polygon => land.under({ polygon }),
): number {
  if (!geometry) throw new Failure(501, fault)
  const polygon = judgedOutline(geometry, () => fault)
  const size = storedHectares(polygon)
  const said = (what: 'name' | 'code' | 'square' | 'iddpb' | 'use') => saidIn(properties, templateName, what)
  const [ZKOD, CTVEREC, IDDPB] = [said('code'), said('square'), said('iddpb')]
  const land_area = {
    ...(IDDPB && { IDDPB }),
    ...(ZKOD && { ZKOD }),
    ...(CTVEREC && { CTVEREC }),
    // as land that is typed or drawn, unless the file says what it is
    ...landUseOf(said('use') || 'R'),
  }
  if (source === 'land_areas') {
    const record = { ...land_area, VYMERA: size, STAV: 'UCINNY', PLATNOSTOD: dayOf(new Date()) }
    const name = said('name')
    if (isBlockThere(land_area)) throw new Failure(501, 'fields.import.blockThere')
    EagriLandAreas.insert({ polygon, size, ...(name && { name }), land_area: record, source: from(fileId) })
    return size
  }
  mustHaveLand(size)
  const name = nameIn(properties, templateName)
  const below = anyway ? [] : under(polygon)
  if (below.length) throw new Taken(t('fields.import.taken', { fields: namesOfLand(below) }))
  Fields.insert({
    ...(name && { name, name_na: latinise(name) }),
    polygon,
    size,
    land_area,
    source: from(fileId),
    valid_from: since ?? new Date(),
    last_update: new Date(),
  })
  land.add({ name, polygon, size })
  return size
}

type Look = (polygon: Land) => readonly LandBelow[]

const isCrowded = ({ geometry }: Shape, { anyway }: Asked, land: KnownLand): boolean =>
  !!geometry && !anyway && land.cornersAround(geometry) > MOST_AROUND

/** A shape among many fields is compared with them before anything is written, so that others have their turn meanwhile. */
async function lookAhead(shape: Shape, asked: Asked, land: KnownLand): Promise<Look | undefined> {
  if (shape.fault || !isCrowded(shape, asked, land)) return undefined
  try {
    const below = await land.underInTurns({ polygon: shape.geometry! }, inTurns)
    return () => below
  } catch (fault) {
    return () => {
      throw fault
    }
  }
}

/** `under` is for the first of the shapes. */
function take(shapes: Rows<Shape>, asked: Asked, before: Reached, land: KnownLand, under?: Look): Reached {
  const next = { ...before, faults: [...before.faults] }
  const end = performance.now() + PORTION
  while (next.done < shapes.length && performance.now() < end) {
    const shape = shapes.at(next.done)!
    const isFirst = next.done === before.done
    if (!isFirst && isCrowded(shape, asked, land)) break
    next.done++
    if (asked.anyway) {
      const left = next.faults.findIndex(({ row, isTaken }) => isTaken && row === next.done)
      if (left < 0) continue
      next.faults.splice(left, 1)
    }
    try {
      next.hectares += insert(shape, asked, land, isFirst ? under : undefined)
      next.created++
    } catch (fault) {
      // each is judged for itself; the others are taken all the same
      const { reason, message } = fault as Partial<Failure>
      const isTaken = fault instanceof Taken
      // whoever wants the land that is taken all the same gets what is named here
      if (!isTaken && next.faults.length >= MOST_FAULTS) continue
      const name = nameIn(shape.properties, asked.templateName)
      next.faults.push({
        row: next.done,
        ...(name && { name }),
        reason: reason ?? message ?? '',
        ...(isTaken && { isTaken }),
      })
    }
  }
  return next
}

const nothing: Came = { created: 0, hectares: 0, faults: [] }

async function importShapes(asked: Asked, running: Running<Reached>): Promise<void> {
  let reached: Reached = running.reached ?? { done: 0, ...(asked.earlier ?? nothing) }
  try {
    const data = await fileData(ParcelFiles.name, asked.fileId)
    const shapes = await readShapefile(data, asked.encoding)
    if (!shapes.length) throw new Failure(501, 'fields.import.empty')
    await turn()
    const land = asked.source === 'fields' ? await landThere(asked.since ?? new Date()) : new KnownLand()
    await turn()
    while (reached.done < shapes.length) {
      if (running.stopped()) return
      const under = await lookAhead(shapes.at(reached.done)!, asked, land)
      reached = transact(() => {
        const next = take(shapes, asked, reached, land, under)
        running.reach(next)
        tell(asked.fileId, { state: 'running', total: shapes.length, ...next })
        return next
      })
      await turn()
    }
    const typed = asked.source === 'fields' && reached.created ? namesOfLand(await fieldsWithoutOutline(inTurns)) : ''
    tell(asked.fileId, { state: 'done', total: shapes.length, ...reached, ...(typed && { typed }) })
  } catch (fault) {
    const { reason, message } = fault as Partial<Failure>
    tell(asked.fileId, { state: 'failed', total: reached.done, ...reached, failure: reason ?? message ?? '' })
    throw fault
  }
}

const importing = job<Asked, Reached>('fields.shapefile', importShapes, {
  // the file may be what has ended the server
  mostEnds: 0,
  // a farm's next import has to know the land that this one brings
  places: new Places(Infinity),
  givenUp({ fileId, earlier }, reached = { done: 0, ...(earlier ?? nothing) }) {
    tell(fileId, { state: 'failed', total: reached.done, ...reached, failure: 'fields.import.serverEnded' })
  },
})

answer(importParcelFiles, asked => {
  const file = ParcelFiles.findOne(owned(asked.fileId))
  if (!file) throw new Failure(404, 'common.notFound')
  if (file.size > LARGEST_ARCHIVE) throw new Failure(413, 'common.tooMuchAtOnce')
  const before = (file.meta as { import?: ParcelImport }).import
  const land = asked.source === 'land_areas' ? EagriLandAreas : Fields
  const isThere = land.find(ownedWhere({ 'source.id': asked.fileId, archived: null })).count() > 0
  const earlier = asked.anyway && before?.faults.some(({ isTaken }) => isTaken) ? before : undefined
  if ((isThere && !earlier) || before?.state === 'running') throw new Failure(409, 'fields.import.twice')
  const { created, hectares, faults } = earlier ?? nothing
  transact(() => {
    tell(asked.fileId, { state: 'running', done: 0, total: 0, created, hectares, faults })
    importing.start({ ...asked, anyway: !!earlier, earlier: { created, hectares, faults } })
  })
})
