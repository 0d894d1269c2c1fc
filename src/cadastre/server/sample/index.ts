/*
 * Fills `SamplePlats` with the parcels of the invented register in one transaction, after removing
 * the same ids from `Plats`, and hands `landOfSample` to `useSampleLand` on import.
 */
import { sample, transact } from '../../../platform/server.ts'
import { Plats, SamplePlats } from '../../data/plats.ts'
import { useSampleLand } from '../../data/sampleLand.ts'
import './farmSheets.ts'
import { landOfSample } from './overlaps.ts'
import { sampleRegister } from './register.ts'

useSampleLand(landOfSample)

sample('invented parcels', [], () =>
  transact(() => {
    const { parcels } = sampleRegister()
    // they lay among everybody's once
    Plats.remove({ _id: { $in: parcels.map(({ plat }) => plat._id) } })
    for (const { plat } of parcels) SamplePlats.direct.insert(plat)
  }),
)
