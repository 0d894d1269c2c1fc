import { watch } from 'vue'
import { type Land, outlineFault } from '../../core/data/geometry/index.ts'
import { KnownLand, type LandBelow } from '../../fields/data/countedTwice.ts'
import { mayCountTwice } from '../../fields/offers.ts'
import { heldUp } from '../../platform/browser.ts'
import { Failure, t } from '../../platform/data.ts'
import { getLandBelow } from '../data/landBelow.ts'
import type { FarmFields } from './farmFields.ts'

interface Drawn {
  /** The field whose outline this is to be. */
  field_id?: string | undefined
  since?: Date | undefined
}

/**
 * Whether an outline may be stored, of a new field or of one that has been there. Of what is no land nothing is asked, as
 * its hectares are wrong and the server would refuse it after all the answers.
 */
export async function mayLieThere(farm: FarmFields, outline: Land, field: Drawn = {}): Promise<boolean> {
  const fault = outlineFault(outline)
  if (fault) throw new Failure(501, fault)
  return mayCountTwice(await landBelow(farm, outline, field), t('map.below.back'))
}

/** Without a signal the map answers by the fields that it shows, so that the device has the outline at once. */
async function landBelow(farm: FarmFields, outline: Land, field: Drawn): Promise<LandBelow[]> {
  let stop = () => {}
  const withoutSignal = new Promise<void>(resolve => {
    stop = watch(
      () => !!heldUp(true),
      is => is && resolve(),
      { immediate: true },
    )
  })
  const told = await Promise.race([getLandBelow.call(outline, field), withoutSignal]).finally(() => stop())
  return told ?? shownBelow(farm, outline, field)
}

function shownBelow({ fields }: FarmFields, polygon: Land, { field_id = '' }: Drawn): LandBelow[] {
  const land = new KnownLand()
  for (const field of fields.values()) if (field._id !== field_id) land.add(field)
  const before = fields.get(field_id)
  return land.under({ polygon }, before?.polygon && { polygon: before.polygon, size: before.size })
}
