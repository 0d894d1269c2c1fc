import { Failure } from '../../methods/failure.ts'
import { type CsvRow, readCsv } from '../csv.ts'

export const readTable = (file: Uint8Array): CsvRow[] => readCsv(fileText(file))

/**
 * Spreadsheets write UTF-8, or UTF-16 as their "Unicode text"; older accounting programs the Windows code page of this
 * country, in which any file could be read, also a photo.
 */
export function fileText(data: Uint8Array): string {
  const text = decoded(data)
  if (NO_TEXT.test(text)) throw new Failure(415, 'common.noTextFile')
  return text
}

function decoded(data: Uint8Array): string {
  const [first, second] = data
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(data)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(data)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(data)
  } catch {
    return new TextDecoder('windows-1250').decode(data)
  }
}

/** Signs that steer a machine; of these texts have only tabs, ends of lines and pages, and DOS's end of a file. */
// eslint-disable-next-line no-control-regex
const NO_TEXT = /[\x00-\x08\x0E-\x19\x1B-\x1F]/
