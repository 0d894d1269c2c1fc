/*
 * Describes one piece of real estate that a farm owns, where the chosen type decides which further
 * fields must be filled. Land needs its kind, a building its address number and building type, and
 * a unit its address number, unit number and unit type. Those conditions are built by one small
 * helper from the same constants that limit `type`, so the two can't drift apart.
 */
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { number, record, text } from '../../../platform/data.ts'
import { isShare } from './shares.ts'
import { realEstateTypes } from '../tables/kinds.ts'

const label = (key: string) => `packages.ui-rentals.components.RealEstateForm.labels.${key}`
const said = (length = 200) => text().max(length).optional()
/**
 * Takes the types first and gives back a test for the whole record, which `requiredWhen` can ask.
 * A record without a type is read as "", which is none of the types named below, so it makes none
 * of these fields required.
 */
const of =
  (...types: string[]) =>
  ({ type }: { type?: string }) =>
    types.includes(type ?? '')

const { LAND, BUILDING, UNIT } = realEstateTypes
/**
 * The common fields are spread into the schema first, so a field of the same name written below
 * them would win.
 */
const { archived: _, ...base } = SchemaDefs.base()

/** Land, a building or a flat that the farm owns. */
export const RealEstatesSchema = record({
  ...base,
  registration_number: said(100).label(
    'packages.ui-rentals.components.RealEstateDetail.placeholders.registrationNumber',
  ),
  name: text().max(200).label(label('name')),
  cadastral_community_code: text().max(20).label('rentals.estate.cadastralArea'),
  cadastral_community: said(),
  plat_code: text().max(50).label(label('platCode')),
  part: said(50)
    .check(part => isShare(part) || 'rentals.estate.badShare')
    .label(label('part')),
  /** Square metres. */
  area: number().min(0).max(1e10).label(label('area')),
  type: text().allowed([LAND, BUILDING, UNIT]).label('rentals.estate.type'),
  legal_relationship: text().max(20).label(label('legalRelationships')),
  land_type: text().max(10).label(label('landType')).requiredWhen(of(LAND)),
  /** Of forest land only. */
  forest_type: said(20).label(label('forestType')),
  address_number: text().max(50).label(label('addressNumber')).requiredWhen(of(BUILDING, UNIT)),
  unit_number: text().max(50).label('rentals.estate.unitNumber').requiredWhen(of(UNIT)),
  unit_type: text().max(20).label(label('unitType')).requiredWhen(of(UNIT)),
  building_type: text().max(20).label(label('buildingType')).requiredWhen(of(BUILDING)),
  note: said(5000).label(label('note')),
})
