import { securityQueryWrapper } from '../../platform/data.ts'
import { Fields } from './fields.ts'

/** Codes of the cadastral areas of all fields that the user has, or has ever had. */
export function getAllDistrictsCodes(userId: string | undefined): string[] {
  return Fields.distinct('land_area.district.KUKOD', securityQueryWrapper({}, userId)) as string[]
}
