import { mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { settings } from '../../settings/server/settings.ts'

/** Where the data folder keeps a public register: as it was fetched, or as somebody has put it there. */
export const registerFile = (name: string): string => join(settings.dataDir, 'registers', name)

/** When it was read from its source. */
export const registerDate = (name: string): Date | undefined =>
  statSync(registerFile(name), { throwIfNoEntry: false })?.mtime

const DAY = 86_400_000
/** Fetches a register that is missing or older than so many days. Whatever goes wrong, the one that is there stays. */
export async function renewRegister(
  name: string,
  days: number,
  fetchAll: () => Promise<string | Uint8Array>,
): Promise<void> {
  const fetched = registerDate(name)
  if (fetched && Date.now() - fetched.getTime() < days * DAY) return
  try {
    const content = await fetchAll()
    const file = registerFile(name)
    mkdirSync(dirname(file), { recursive: true })
    // half a list would be taken for a whole one
    writeFileSync(`${file}.new`, content)
    renameSync(`${file}.new`, file)
  } catch (error) {
    console.warn(`The register ${name} could not be fetched:`, String(error))
  }
}

/**
 * Reads files of the data folder, each of them again only when it has changed. One that is missing or spoilt gives
 * nothing.
 */
export function registerReader<T>(read: (file: Uint8Array) => T): (name: string) => T | undefined {
  const kept = new Map<string, { state: string; value: T | undefined }>()
  return name => {
    const path = registerFile(name)
    const file = statSync(path, { throwIfNoEntry: false })
    if (!file) return undefined
    const state = `${file.mtimeMs} ${file.size}`
    const last = kept.get(path)
    if (last?.state === state) return last.value
    let value: T | undefined
    try {
      value = read(readFileSync(path))
    } catch (error) {
      console.error(`The register file ${path} can't be used:`, error)
    }
    kept.set(path, { state, value })
    return value
  }
}
