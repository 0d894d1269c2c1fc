import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'

const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** The browser that CHROMIUM names, else the first one that is installed. */
export function findChromium(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  const places = [process.env.CHROMIUM, ...folders.flatMap(folder => names.map(name => join(folder, name)))]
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
