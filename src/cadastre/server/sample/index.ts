import { sample, transact } from '../../../platform/server.ts'
import { Plats } from '../../data/plats.ts'
import { useSampleLand } from '../../data/sampleLand.ts'
import { useOffice } from '../requests/office.ts'
import './farmSheets.ts'
import { sampleOffice } from './office.ts'
import { landOfSample } from './overlaps.ts'
import { sampleRegister } from './register.ts'

// until a connection to the real office takes its place
useOffice(sampleOffice())
useSampleLand(landOfSample)

sample('parcels', [], () => transact(() => sampleRegister().parcels.forEach(({ plat }) => Plats.direct.insert(plat))))
