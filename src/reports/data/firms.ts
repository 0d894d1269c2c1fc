import { as, method } from '../../platform/data.ts'

/** A firm as inspectors look for it on each sheet. */
export interface Firm {
  name?: string | undefined
  /** Its registry number. */
  id?: string | undefined
  street?: string | undefined
  city?: string | undefined
  zip?: string | undefined
}

export const FirmsApi = {
  /** Those of the farm, whichever colleague asks. */
  getFirms: method('Orvana_Reports_GetFirms', { args: [], may: 'evidences.view', on: 'server', gives: as<Firm[]>() }),
}
