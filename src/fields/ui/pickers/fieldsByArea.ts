import { getLandAreaName } from '../../../core/data/fieldNames.ts'
import { addUnder, t } from '../../../platform/data.ts'
import type { Field } from '../../data/fields.ts'

/** Fields under the names of the cadastral areas that most of them lie in, in the order in which they first come up. */
export function sortFieldsByArea<F extends Pick<Field, 'land_area'>>(
  fields: readonly F[],
): { name: string; value: F[] }[] {
  const areas = new Map<string, F[]>()
  for (const field of fields) {
    const { land_area } = field
    const name = getLandAreaName({ land_area }) ?? land_area?.district?.KUNAZEV ?? t('fields.pick.nowhere')
    addUnder(areas, name, field)
  }
  return [...areas].map(([name, value]) => ({ name, value }))
}
