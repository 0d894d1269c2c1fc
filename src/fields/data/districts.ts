import { securityQueryWrapper, type Selector } from '../../platform/data.ts'
import { Fields } from './fields.ts'

/** Codes of the cadastral areas of all fields that the user has, or has ever had. */
export function getAllDistrictsCodes(userId: string | undefined): string[] {
  return Fields.distinct('land_area.district.KUKOD', securityQueryWrapper({}, userId)) as string[]
}

/** Names of the cadastral areas that these fields lie in, by their codes. */
export function districtNames(fields: Selector): Map<string, string> {
  const found = Fields.find(fields, { fields: { 'land_area.district': 1 } }).frozen()
  const districts = found.flatMap(({ land_area }) => land_area?.district ?? [])
  return new Map(districts.flatMap(({ KUKOD, KUNAZEV = '' }) => (KUKOD ? [[String(KUKOD), KUNAZEV]] : [])))
}
