/*
 * Finds the areas by their folders and loads first their texts, then their server modules.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { addTexts } from '../../platform/data.ts'

const source = join(import.meta.dirname, '..', '..')
const areas = readdirSync(source, { withFileTypes: true })
  .filter(entry => entry.isDirectory() && entry.name !== 'app' && entry.name !== 'platform')
  .map(entry => entry.name)

/** Every area introduces itself in its `server/index.ts`. */
export async function loadAreas(): Promise<void> {
  for (const area of areas) {
    for (const language of ['cs', 'en']) {
      const file = join(source, area, 'texts', `${language}.json`)
      if (existsSync(file)) addTexts(language, JSON.parse(readFileSync(file, 'utf8')) as Record<string, string>)
    }
  }
  // A second round, so that the texts of all areas are there before the first module runs. Modules
  // load one after another, and an area without one is skipped.
  for (const area of areas) {
    const file = join(source, area, 'server', 'index.ts')
    if (existsSync(file)) await import(file)
  }
}
