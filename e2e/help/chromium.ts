import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
/** Draws no windows around its pages, which takes a fifth less of all that a journey costs. */
const BARE = 'chromium-headless-shell'

/** The browser that CHROMIUM names, else the first one that is installed. */
export const findChromium = (): string | undefined => find(names)
/** The same for pages whose browser nobody ends and opens again: the bare one forgets. */
export const findBareChromium = (): string | undefined => find([BARE, ...names])

function find(names: readonly string[]): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const places = [process.env.CHROMIUM, ...names.flatMap(name => folders.map(folder => join(folder, name)))]
  return places.find(place => {
    try {
      if (!place) return false
      accessSync(place, constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/**
 * Parts of the browser around the page that nobody sees here. For each new window it prepares pages of its own in them, which
 * costs more than many a journey. Of several such lists the browser follows the last, so those that the driver turns off are
 * named again.
 */
const turnedOff = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  'PreloadTopChromeWebUI',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
]

/** What the browser is started with. */
export const browserOptions = (): string[] => [
  `--disable-features=${turnedOff.join()}`,
  // where there is none, it is imitated at the cost of a tenth of all that a journey takes
  '--disable-gpu',
  ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
]
