import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { startServer } from './server.ts'

/** Fills a sample farm where this folder has none yet. Of several that ask at once one fills it, and the others wait. */
export async function fillOnce(folder: string, size: string): Promise<void> {
  const begun = `${folder}-begun`
  while (!existsSync(folder)) {
    const isFirst = mkdirSync(begun, { recursive: true })
    if (!isFirst) {
      await setTimeout(100)
      continue
    }
    try {
      const data = join(begun, 'data')
      // whatever services the journey that comes first has connected
      const server = await startServer(data, undefined, { SAMPLE_FARM: size, REGISTERS: 'sample' })
      await server.end()
      renameSync(data, folder)
    } catch (error) {
      rmSync(begun, { recursive: true, force: true })
      throw error
    }
  }
}
