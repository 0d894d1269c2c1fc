// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Document } from '../../platform/data.ts'
import { EagriFertilizersNitro } from '../data/codeLists/index.ts'
import { fertilizer, type RegisterItem } from './codeLists/entries.ts'
import { replaceRegister } from './codeLists/replacing.ts'

/** Takes a whole list of the fertiliser register; farms keep their own fertilisers. */
export function reloadFertilizersNitro(items: readonly RegisterItem[] | null | undefined): void {
  replaceRegister(EagriFertilizersNitro, (items ?? []).map(fertilizer) as Document[])
  console.log('EAGRI: approved fertilizers nitro updated')
}
