import { download, workApart } from '../../../platform/server.ts'
import type { Element } from '../ministry/answers.ts'
import type { elementsIn } from './reading.worker.ts'

/** Those elements of a public file that hold one of this name; none where there is no such file. */
export async function elementsOf({ url, holding }: { url: string; holding: string }): Promise<Element[]> {
  const response = await download(url, { patience: 60_000, megabytes: 30 })
  if (response.status === 404) return []
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const file = new Uint8Array(await response.arrayBuffer())
  const reader = new URL('./reading.worker.ts', import.meta.url)
  return workApart<typeof elementsIn>(reader, 'elementsIn', { file, holding }, { megabytes: 1500 })
}
