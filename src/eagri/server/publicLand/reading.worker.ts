// Runs in a process of its own: the land of a village takes up to seconds to unpack and read.
import { unzipSync } from 'fflate'
import { type Element, having, readFile } from '../ministry/answers.ts'

interface PublicFile {
  file: Uint8Array
  /** Of the elements that are wanted each holds one of this name. */
  holding: string
}

const largestUnpacked = 120 * 2 ** 20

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

export function elementsIn({ file, holding }: PublicFile): Element[] {
  const isZip = file[0] === 0x50 && file[1] === 0x4b
  const texts = (isZip ? unpacked(file) : [file]).map(textOf)
  return texts.flatMap(xml => having<Element>(readFile(xml), holding))
}
