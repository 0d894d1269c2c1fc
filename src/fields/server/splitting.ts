import { isTangled, type Land, oturf, outlineFault } from '../../core/data/geometry/index.ts'
import { companyIdByUser, currentCaller, Failure } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type FieldCrop, FieldCrops } from '../data/fieldCrops.ts'
import { type Field, Fields, FieldsApi, withOutline } from '../data/fields.ts'
import { setOutlineCheck, soundOutline, storedHectares } from '../data/outlineCheck.ts'

setOutlineCheck(outlineFault)

/** Parts may miss the old outline by this share: a cut is 20 cm wide, and a narrow strip feels it most. */
const tolerance = 0.05

export function generateFieldNames({ name }: Pick<Field, 'name'>, count: number): string[] {
  return Array.from({ length: count }, (_, i) => `${name ? `${name} - ` : ''}nová parcela (${i + 1})`)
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
    user_id: userId,
    company_id: companyIdByUser(userId),
    name,
    size: storedHectares(polygon),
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
    const parts = polygons.map(soundOutline)
    if (!parts.length) throw new Failure(501, 'fields.split.noParts')
    mustAddUp(field.polygon, parts)
    const crop = FieldCrops.findOneByLandAreaIdWithGroups(field._id, from, from, userId)
    Fields.updateValidTo(userId, field._id, from)
    const names = generateFieldNames(field, parts.length)
    return parts.map((part, i) => {
      const made = createFieldFromPolygon(userId, names[i]!, oturf.rewind(part) as Land, field, from)
      if (crop) growOn(made, crop, from)
      return made
    })
  })
}

/** What grows goes on growing; until the cut it counts for the whole field, from then on for its parts. */
function growOn({ _id }: Field, crop: FieldCrop, from: Date): void {
  const { _id: _, land_areas_group_id: __, covered_area: ___, ...same } = crop
  FieldCrops.insert({ ...same, land_area_id: _id, valid_from: from, created: new Date() })
}

/** Land that the parts leave out would vanish from the farm, and land that two of them hold would count twice. */
function mustAddUp(whole: Land | undefined, parts: readonly Land[]): void {
  if (!whole) return
  if (isTangled(whole, ...parts)) throw new Failure(501, 'fields.split.doesNotAddUp')
  const before = oturf.area(whole)
  const kept = oturf.area(oturf.intersect(oturf.unionAll(parts), whole))
  const after = parts.reduce((sum, part) => sum + oturf.area(part), 0)
  if (Math.max(Math.abs(kept - before), Math.abs(after - before)) > before * tolerance)
    throw new Failure(501, 'fields.split.doesNotAddUp')
}

answer(FieldsApi.createNewFieldsFromPolygons, (fieldId, polygons) =>
  createFieldsFromPolygons(currentCaller().userId, fieldId, polygons).map(withOutline),
)
