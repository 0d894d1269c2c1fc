import { t } from '../../platform/data.ts'
import type { DateLike } from './dates.ts'
import { formatHectares } from './formatting.ts'
import type { FieldOnBlock } from './landBlocks.ts'
import { largest, asList } from './registry.ts'
import type { WorkOnLand } from './workedArea.ts'

export interface NamedField extends FieldOnBlock {
  _id?: string
  name?: string | null
}
type Maybe<T> = T | null | undefined

const hectares = (size: number | string) => `${formatHectares(size)} ha`

/** The cadastral area that most of the field lies in. */
export function getLandAreaName(field: Maybe<NamedField>): string | undefined {
  return largest(asList(field?.land_area?.PREKRYVKATUZE))?.KUNAZEV ?? undefined
}

/** `12,5 ha Lhota  orná půda "Za humny"`; a field without a name goes by its square and code in the registry. */
export function getName(field: Maybe<NamedField>, short = false): string {
  if (!field?.size) return ''
  const { name, land_area } = field
  const landUse = short ? '' : ` ${land_area?.KULTURANAZEV || ' '} `
  const ownName = name ? `"${name}"` : `${land_area?.CTVEREC ?? ''} - ${land_area?.ZKOD ?? ''}`
  return `${hectares(field.size)} ${getLandAreaName(field) || ' '} ${landUse}${ownName}`
}

/** The collections of fields, groups and crops, as far as they are asked here. */
interface Named<D> {
  findOne(id: string): Maybe<D>
}
interface Crops {
  findByLandAreaIdWithGroups(
    fieldId: string,
    from: DateLike,
    to: DateLike,
  ): { fetch(): readonly { crop_name?: string | null }[] }
}
interface FieldGroup {
  name?: string | null
  covered_area?: number | string | null
}

const nothingChosen = () => t('packages.farm-lib.FieldHelpers.selectArealOrParcel')

const cropOf = (crops: Crops, field: NamedField, from: DateLike, to: DateLike) =>
  field._id ? crops.findByLandAreaIdWithGroups(field._id, from, to).fetch()[0]?.crop_name : undefined

/** Where an activity took place, in one line: its first group or field, the crop there, and how many more there are. */
export function getFullName(
  landAreas: WorkOnLand['land_areas'],
  groups: WorkOnLand['land_areas_groups'],
  fields: Named<NamedField>,
  fieldGroups: Named<FieldGroup>,
  fieldCrops: Crops,
  from?: DateLike,
  to?: DateLike,
): string {
  const fieldId = landAreas?.[0]?.land_area_id
  const groupId = groups?.[0]?.land_areas_group_id
  const field = fieldId ? fields.findOne(fieldId) : undefined
  const group = groupId ? fieldGroups.findOne(groupId) : undefined

  let name: string
  if (group) name = `areálu ${hectares(group.covered_area ?? 0)} ${group.name ?? ''}`
  else if (!field) return nothingChosen()
  else {
    const landUse = field.land_area?.KULTURANAZEV || ' '
    name = `${hectares(field.size ?? 0)} ${getLandAreaName(field) || ' '} ${landUse} ${field.name ?? ''}`
  }
  const crop = field && cropOf(fieldCrops, field, from, to)
  if (crop) name += ` - ${crop}`

  const others = (landAreas?.length ?? 0) + (groups?.length ?? 0) - 1
  if (others >= 1) name += ` (a ${others} ${others > 4 ? 'dalších' : 'dalším'})`
  return name
}

interface Variety {
  variety?: string | null
  share?: number | null
}

/** "Bohemia 60%, Turandot 40%" */
export function createVarietiesString(varieties: unknown): string {
  if (!Array.isArray(varieties)) return ''
  return (varieties as Variety[]).map(({ variety, share }) => `${variety ?? ''} ${share ?? ''}%`).join(', ')
}
