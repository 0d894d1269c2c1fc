import { servicesNow } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'

const lack = () => servicesNow()?.find(({ name }) => name === 'cadastralAreas')?.lacks

/** What to do while the server has no list of cadastral areas and municipalities. */
export function areaListHint(): string | undefined {
  const key = lack()
  return key && t(key)
}
/** The list may have come since somebody was told that there is none. */
export function askForAreaList(): void {
  if (lack()) servicesNow(true)
}
