// Runs in a thread of its own: the land of a village takes up to seconds to unpack and read.
import { parentPort, workerData } from 'node:worker_threads'
import { unzipSync } from 'fflate'
import { having, readFile } from '../ministry/answers.ts'

export interface PublicFile {
  url: string
  /** Of the elements that are wanted each holds one of this name. */
  holding: string
}

const patience = 60_000
const MEGABYTE = 2 ** 20
const [largest, largestUnpacked] = [30 * MEGABYTE, 120 * MEGABYTE]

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

function unpacked(zip: Uint8Array): Uint8Array[] {
  let size = 0
  const files = unzipSync(zip, {
    filter({ name, originalSize }) {
      size += originalSize
      if (size > largestUnpacked) throw new Error('The file is too large when unpacked')
      return /\.xml$/i.test(name)
    },
  })
  return Object.values(files)
}

function textOf(file: Uint8Array): string {
  const xml = new TextDecoder().decode(file).trimEnd()
  const [, root] = /<([A-Za-z][\w:.-]*)/.exec(xml) ?? []
  // of a file that was cut off the parser reads what has come
  if (!root || !xml.endsWith(`</${root}>`)) throw new Error('The file is not whole')
  return xml
}

const { url, holding } = workerData as PublicFile
const file = await download(url)
const isZip = file?.[0] === 0x50 && file[1] === 0x4b
const texts = file ? (isZip ? unpacked(file) : [file]).map(textOf) : []
parentPort?.postMessage(texts.flatMap(xml => having(readFile(xml), holding)))
