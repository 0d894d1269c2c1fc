import { onRoute } from '../../../platform/browser.ts'
import { publicSettings } from '../../../platform/data.ts'

declare global {
  interface Window {
    /** The analytics script defines it; it is told the path of each page that is counted. */
    orvanaPageView?: (path: string) => void
  }
}

/** Settings, sign-in and some pages of records are nobody's statistics. */
const UNCOUNTED =
  /^(home|profile|notFound|calendar|signin|join|cuzk|rentals|importRentals|realEstates|rentalPayments|taxReturn)/

function load(source: string, id?: string): void {
  const script = document.createElement('script')
  script.async = true
  script.src = source
  if (id) script.id = id
  document.head.append(script)
}

/** Each comes only where a setting names its address. */
export function loadOutsideScripts(): void {
  const { tracker, analytics, errorMonitor } = publicSettings.scripts
  if (errorMonitor) load(errorMonitor)
  if (tracker) load(tracker, 'hs-script-loader')
  if (!analytics) return
  load(analytics)
  onRoute(to => {
    if (!UNCOUNTED.test(String(to.name))) window.orvanaPageView?.(to.path)
  })
}
