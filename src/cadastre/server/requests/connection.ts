/*
 * Sets up the cadastral office as a service, real or sample. The real one depends on the account
 * of whoever calls.
 */
import { service } from '../../../platform/server.ts'
import { sampleOffice } from '../sample/office.ts'
import type { CadastralOffice } from './office.ts'
import { paidOffice } from './paidOffice.ts'
import { accountOfCaller } from './payers.ts'

const realOffice = paidOffice()

/** What the caller hasn't entered yet. */
function missing(): string | undefined {
  const { username, password } = accountOfCaller()
  if (username) return password ? undefined : 'cadastre.services.noPassword'
  return password ? 'cadastre.services.noName' : 'cadastre.services.noAccount'
}

export const theOffice = service<CadastralOffice>('cadastre', {
  title: 'cadastre.services.office',
  // Evaluated per caller: without both name and password there is no real office, and `lacks`
  // names the missing part.
  real: () => (missing() ? undefined : realOffice),
  sample: sampleOffice(),
  lacks: () => missing() ?? 'cadastre.services.noAccount',
})
