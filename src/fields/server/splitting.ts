import type { Position } from 'geojson'
import { dayOf } from '../../core/data/dates.ts'
import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { cutWidth, isTangled, type Land, oturf, outlineFault, partsOf } from '../../core/data/geometry/index.ts'
import { companyIdByUser, currentCaller, Failure, owned, securityQueryWrapper } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { round } from '../../core/data/numbers.ts'
import { drawnApart, notDrawnApart } from '../data/drawnApart.ts'
import { fieldToChange } from '../data/endedFields.ts'
import { type Field, Fields, FieldsApi, withOutline } from '../data/fields.ts'
import { fieldCorrected, fieldDivided, fieldResized } from '../data/hangsOnField.ts'
import { formerOf, type Lineage, lineageOf } from '../data/lineage.ts'
import { mustBeCutSoon } from '../data/stripsPassedOn.ts'
import { hectaresOfPart, setOutlineCheck, soundOutline, storedHectares } from '../data/outlineCheck.ts'
import { measuredByFarmer } from '../data/pastLand.ts'
import { mayBeOtherLand, MEASURED } from '../data/sizeChange.ts'
import { alive, currentLand } from '../data/validity.ts'

setOutlineCheck(outlineFault)

/** What is a part itself has its parts called after the whole, by numbers that none of the others has. */
export function generateFieldNames(
  { name = '' }: Pick<Field, 'name'>,
  count: number,
  taken: ReadonlySet<string | undefined> = new Set(),
): string[] {
  const whole = name.replace(/(^| - )nová parcela \(\d+\)$/, '')
  const names: string[] = []
  for (let number = 1; names.length < count; number++) {
    const free = `${whole ? `${whole} - ` : ''}nová parcela (${number})`
    if (!taken.has(free)) names.push(free)
  }
  return names
}

export function createFieldFromPolygon(
  userId: string | undefined,
  name: string,
  polygon: Land,
  source: Field,
  from = new Date(),
): Field {
  const now = new Date()
  const id = Fields.insert({
    user_id: userId!,
    company_id: companyIdByUser(userId),
    name,
    size: hectaresOfPart(source, polygon),
    polygon,
    land_area: source.land_area,
    previous_field_id: source._id,
    valid_from: from,
    created: now,
    last_update: now,
    can_update: false,
  })
  return Fields.findOne(id)!
}

/** Ends a field and begins its parts at the same instant. Nothing has changed unless every part is sound. */
export function createFieldsFromPolygons(
  userId: string | undefined,
  fieldId: string | undefined,
  polygons: readonly Land[],
  from = new Date(),
): Field[] {
  return transact(() => {
    const field = fieldId ? Fields.findOneById(fieldId) : undefined
    if (!field) throw new Failure('Parcela nebyla nenalezena') // as screens have always been told
    if (field.archived || field.valid_from > from) throw new Failure(404, 'common.notFound')
    // divided a second time, by a colleague or a tired finger, its land would double
    if (field.valid_to && field.valid_to <= from) throw new Failure(501, 'fields.ended')
    if (!polygons.length) throw new Failure(501, 'fields.split.noParts')
    mustBeWorkable(field, polygons)
    const parts = polygons.map(soundOutline)
    mustAddUp(field.polygon, parts)
    Fields.updateValidTo(userId, field._id, from)
    const others = Fields.find(securityQueryWrapper({ ...alive }, userId), { fields: { name: 1 } }).frozen()
    const names = generateFieldNames(field, parts.length, new Set(others.map(other => other.name)))
    const made = parts.map((part, i) =>
      createFieldFromPolygon(userId, names[i]!, oturf.rewind(part) as Land, field, from),
    )
    fieldDivided({ field, parts: made, at: from })
    return made
  })
}

/** The parts have the corners of the whole, which are 10,000 at most, and those of the cuts. */
const mostCorners = 12_000

/** Everybody waits while land is divided, so what would take long is refused before any of it is worked out. */
function mustBeWorkable(field: Field, parts: readonly Land[]): void {
  const corners = parts.flatMap(part =>
    partsOf(part).flatMap(({ coordinates }) => coordinates.map(ring => ring.length)),
  )
  if (corners.reduce((sum, count) => sum + count, 0) > mostCorners) throw new Failure(501, 'fields.split.tooDetailed')
  mustBeCutSoon([field], parts)
  if (isTangled(field.polygon, ...parts)) throw new Failure(501, 'fields.split.doesNotAddUp')
}

/** Land that the parts leave out would vanish from the farm, and land that two of them hold would count twice. */
function mustAddUp(whole: Land | undefined, parts: readonly Land[]): void {
  if (!whole) return
  const around = (land: Land) => oturf.length({ type: 'Feature', properties: {}, geometry: land }, { units: 'meters' })
  // each side of a cut has become a part's edge; half as much again for its ends and bends
  const cut = Math.max(0, parts.reduce((sum, part) => sum + around(part), -around(whole)) / 2)
  const mayVanish = cut * 2 * cutWidth * 1.5
  const rounding = 1 + around(whole) / 1000

  const measure = measureOn(whole)
  const together = oturf.unionAll(parts)?.geometry
  const covered = measure(together)
  const kept = measure(oturf.intersect(together, whole)?.geometry)
  const after = parts.reduce((sum, part) => sum + measure(part), 0)
  if (measure(whole) - kept > mayVanish + rounding || covered - kept > rounding || after - covered > rounding)
    throw new Failure(501, 'fields.split.doesNotAddUp')
}

/**
 * Square metres on a plane at the land. On the ellipsoid a long side is not as straight as the two that a new corner
 * makes of it, and a kilometre of them hides some ten square metres.
 */
function measureOn(land: Land) {
  const [, latitude = 0] = partsOf(land)[0]?.coordinates[0]?.[0] ?? []
  const [east, north] = metresPerDegree(latitude)
  const ringArea = (ring: Position[]) =>
    Math.abs(
      ring.reduce((sum, [x = 0, y = 0], i) => sum + x * (ring[i - 1]?.[1] ?? y) - y * (ring[i - 1]?.[0] ?? x), 0),
    )
  return (measured: Land | undefined): number =>
    partsOf(measured).reduce((sum, { coordinates: [outline = [], ...holes] }) => {
      const cutOut = holes.reduce((holesSum, hole) => holesSum + ringArea(hole), 0)
      return sum + ((ringArea(outline) - cutOut) / 2) * east * north
    }, 0)
}

answer(FieldsApi.drawBorder, (fieldId, polygons) =>
  transact(() => {
    const asked = fieldToChange(fieldId)
    mustBeWorkable(asked, polygons)
    const parts = polygons.map(soundOutline)
    mustAddUp(asked.polygon, parts)
    const drawn = drawnApart(asked, Fields.find(currentLand()).fetch(), parts)
    if (!drawn.length) throw new Failure('common.changedMeanwhile')
    const lineage = lineageOf(drawn.map(({ field }) => field))
    for (const { field, polygon, size } of drawn) measure(field, size, polygon)
    measureFormer(drawn, lineage)
    return drawn.map(({ field }) => withOutline(Fields.findOne(field._id)!))
  }),
)

const isOfToday = ({ valid_from }: Pick<Field, 'valid_from'>) => dayOf(valid_from) >= dayOf(new Date())

function measure(field: Field, size: number, polygon = field.polygon): void {
  const now = new Date()
  // what was harvested on either side of the border stays as it was
  const since = isOfToday(field) ? undefined : now
  const measured = measuredByFarmer(field, size, since)
  Fields.change(owned(field._id), { $set: { ...measured, polygon, last_updated: now } })
  // what is on the other side from now on was in its crops before
  if (!since || size >= MEASURED * (field.size ?? 0)) fieldCorrected({ field, size, polygon })
  else fieldResized({ field, size, polygon, since })
}

/**
 * Whether a former field had an outline of its own: one that was made in the list of its block has that of the block, with others.
 * The hectares of a drawn one may have been put right.
 */
function wasDrawn(field: Field): boolean {
  const { polygon, size = 0, valid_to } = field
  if (!polygon) return false
  const last = new Date(Number(valid_to ?? new Date()) - 1)
  return (
    !mayBeOtherLand(size, storedHectares(polygon)) ||
    !notDrawnApart(field, Fields.find(currentLand(last)).frozen()).length
  )
}

/** Hectares that come of rounding alone. */
const ROUNDING = 0.001

/**
 * Where a border lies between all parts of a field, it tells what each had of that; their hectares were typed until then. It tells
 * so of parts that have become others since, too: they may take their places again.
 */
function measureFormer(drawn: readonly { field: Field; size: number }[], lineage: Lineage): void {
  /** How many hectares there are for each that a field had. */
  const growth = new Map(drawn.map(({ field, size }) => [field._id, size / field.size!]))
  const former = formerOf([...growth.keys()], lineage)
  for (const { _id } of lineage.fields.toReversed()) {
    const parts = lineage.became(_id)
    if (!former.has(_id) || !parts.every(({ to }) => growth.has(to._id))) continue
    const field = Fields.findOne(owned(_id))!
    const { size: had = 0 } = field
    const grown = wasDrawn(field) ? 1 : parts.reduce((sum, { to, given }) => sum + given * growth.get(to._id)!, 0)
    growth.set(_id, grown)
    const size = round(had * grown, 4)
    if (Math.abs(size - had) > ROUNDING) measure(field, size)
    if (parts.every(({ to }) => isOfToday(to))) Fields.update(_id, { $unset: { parts_began_with: true } })
  }
}

answer(FieldsApi.createNewFieldsFromPolygons, (fieldId, polygons) =>
  createFieldsFromPolygons(currentCaller().userId, fieldId, polygons).map(withOutline),
)
