import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { currentCaller } from '../../../platform/data.ts'
import { asUser, download, settings } from '../../../platform/server.ts'
import { recordOf } from '../ministry/blocks.ts'
import { elementsOf } from './reading.ts'

const HOUR = 3_600_000
let edition: { day: string; at: number } | undefined

async function newestEdition(): Promise<string> {
  if (edition && Date.now() - edition.at < HOUR) return edition.day
  const response = await download(`${settings.lpisExportUrl}/seznam_varek.txt`, { patience: 15_000 })
  const day = response.ok ? (await response.text()).match(/\b\d{8}\b/g)?.at(-1) : undefined
  if (!day) throw new Error(`The weekly export has no list of its editions: HTTP ${response.status}`)
  edition = { day, at: Date.now() }
  return day
}

interface Village {
  /** The edition that it is read from. */
  day: string
  reading: Promise<readonly LandArea[]>
  /** None until they are read. */
  blocks: readonly LandArea[]
}
/** Cadastral areas that were looked at last, by their codes, so that who has found somebody there can take his land. */
const kept = new Map<string, Village>()
const mostKept = 20

/** All blocks of a cadastral area, whoever farms them. */
export async function blocksIn(area: string): Promise<readonly LandArea[]> {
  const day = await newestEdition()
  const known = kept.get(area)
  if (known?.day === day) return known.reading
  const url = `${settings.lpisExportUrl}/${day}-${area}-DPB-XML-A.zip`
  // others may wait for it when the caller has left
  const reading = asUser(currentCaller().userId, () => elementsOf({ url, holding: 'IDDPB' })).then(blocks =>
    blocks.map(recordOf),
  )
  // of two editions each would have the land of somebody else
  const village: Village = { day, reading, blocks: [] }
  kept.delete(area)
  if (kept.size >= mostKept) kept.delete(kept.keys().next().value!)
  kept.set(area, village)
  reading.then(
    blocks => (village.blocks = blocks),
    () => kept.get(area) === village && kept.delete(area),
  )
  return reading
}

export const placeOf = ({ CTVEREC, ZKOD }: LandArea): string => `${CTVEREC} ${ZKOD}`

/** Of a block at a border, which two areas may tell of, the later edition counts. */
export function blocksSeenOf(registryUser: string): LandArea[] {
  const editions = [...kept.values()].sort((one, other) => Number(one.day) - Number(other.day))
  const newest = new Map(editions.flatMap(({ blocks }) => blocks.map(block => [placeOf(block), block])))
  return [...newest.values()].filter(({ UZIVATEL }) => UZIVATEL?.IDUZIVATELE === registryUser)
}
