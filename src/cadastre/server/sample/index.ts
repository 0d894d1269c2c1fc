import { sample, transact } from '../../../platform/server.ts'
import { Plats } from '../../data/plats.ts'
import { useOffice } from '../requests/office.ts'
import './farmSheets.ts'
import { sampleOffice } from './office.ts'
import { sampleRegister } from './register.ts'

// until a connection to the real office takes its place
useOffice(sampleOffice())

sample('parcels', [], () => transact(() => sampleRegister().parcels.forEach(({ plat }) => Plats.direct.insert(plat))))
