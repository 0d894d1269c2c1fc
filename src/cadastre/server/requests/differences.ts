import { same, t } from '../../../platform/data.ts'
import { cuzkData, type ParcelData } from '../../data/cuzkData.ts'
import { getExtractValue } from '../../data/extracts.ts'

/** Names and shares; whoever has all needs none. */
export const ownersOf = (data: ParcelData): string =>
  [...cuzkData.getOwners(data).values()]
    .map(owner => {
      const name = cuzkData.getFullName(owner) || cuzkData.getCompanyName(owner)
      return owner.podil && owner.podil !== '1/1' ? `${name} (${owner.podil})` : name
    })
    .join(', ')

/** Without the hour at which it was written. */
const content = ({ property_sheet_data: sheet, plat_detail_data: detail }: ParcelData) =>
  sheet ? getExtractValue(['LIST_TEXT'], sheet) : detail

/** What has changed in the cadastre since an extract was bought before, in words. */
export function difference(before: ParcelData, now: ParcelData): string {
  const [former, owners] = [ownersOf(before), ownersOf(now)]
  if (former !== owners) return t('cadastre.changes.owners', { owners, former })
  return t(same(content(before), content(now)) ? 'cadastre.changes.none' : 'cadastre.changes.other')
}
