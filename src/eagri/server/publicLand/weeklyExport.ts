import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { settings } from '../../../platform/server.ts'
import { recordOf } from '../ministry/blocks.ts'
import { elementsOf } from './reading.ts'

const HOUR = 3_600_000
let edition: { day: string; at: number } | undefined

async function newestEdition(): Promise<string> {
  if (edition && Date.now() - edition.at < HOUR) return edition.day
  const response = await fetch(`${settings.lpisExportUrl}/seznam_varek.txt`, { signal: AbortSignal.timeout(15_000) })
  const day = response.ok ? (await response.text()).match(/\b\d{8}\b/g)?.at(-1) : undefined
  if (!day) throw new Error(`The weekly export has no list of its editions: HTTP ${response.status}`)
  edition = { day, at: Date.now() }
  return day
}

interface Village {
  reading: Promise<readonly LandArea[]>
  /** None until they are read. */
  blocks: readonly LandArea[]
}
/** Those that were looked at last, so that who has found somebody there can take his land. */
const kept = new Map<string, Village>()
const mostKept = 20

/** All blocks of a cadastral area, whoever farms them. */
export async function blocksIn(area: string): Promise<readonly LandArea[]> {
  const name = `${await newestEdition()}-${area}-DPB-XML-A.zip`
  const known = kept.get(name)
  if (known) return known.reading
  const reading = elementsOf({ url: `${settings.lpisExportUrl}/${name}`, holding: 'IDDPB' }).then(blocks =>
    blocks.map(recordOf),
  )
  const village: Village = { reading, blocks: [] }
  if (kept.size >= mostKept) kept.delete(kept.keys().next().value!)
  kept.set(name, village)
  reading.then(
    blocks => (village.blocks = blocks),
    () => kept.delete(name),
  )
  return reading
}

export const blocksSeenOf = (registryUser: string): LandArea[] =>
  [...kept.values()].flatMap(({ blocks }) => blocks.filter(({ UZIVATEL }) => UZIVATEL?.IDUZIVATELE === registryUser))
