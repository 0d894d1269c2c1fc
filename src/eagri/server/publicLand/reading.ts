import { workApart } from '../apart.ts'
import type { Element } from '../ministry/answers.ts'
import type { PublicFile } from './reading.worker.ts'

const patience = 60_000
const largest = 30 * 2 ** 20

async function download(url: string): Promise<Uint8Array | undefined> {
  const response = await fetch(url, { signal: AbortSignal.timeout(patience) })
  if (response.status === 404) return undefined
  if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of response.body as AsyncIterable<Uint8Array>) {
    size += part.length
    if (size > largest) throw new Error('The file is too large')
    parts.push(part)
  }
  return Buffer.concat(parts)
}

let last: Promise<unknown> = Promise.resolve()

/**
 * Those elements of a public file that hold one of this name; none where there is no such file. Files are read one after
 * the other, as each may take much memory, but only when they are here: a server that is silent holds up no other farm.
 */
export async function elementsOf({ url, holding }: { url: string; holding: string }): Promise<Element[]> {
  const file = await download(url)
  if (!file) return []
  const given: PublicFile = { file, holding }
  const reading = last.then(() => workApart<Element[]>(new URL('./reading.worker.ts', import.meta.url), given))
  last = reading.catch(() => undefined)
  return reading
}
