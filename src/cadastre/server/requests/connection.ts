import { service } from '../../../platform/server.ts'
import { sampleOffice } from '../sample/office.ts'
import type { CadastralOffice } from './office.ts'
import { paidOffice } from './paidOffice.ts'
import { accountOfCaller } from './payers.ts'

const realOffice = paidOffice()
export const theOffice = service<CadastralOffice>('cadastre', {
  title: 'cadastre.services.office',
  real: () => (accountOfCaller().username ? realOffice : undefined),
  sample: sampleOffice(),
  lacks: 'cadastre.services.noAccount',
})
