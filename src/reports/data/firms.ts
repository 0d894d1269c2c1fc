import { as, method, text } from '../../platform/data.ts'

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
  /** Those of the farm, whichever colleague asks, or the one that the registry knows by a name as a user of land. */
  getFirms: method('Orvana_Reports_GetFirms', {
    args: [text().optional()],
    may: 'evidences.view',
    on: 'server',
    gives: as<Firm[]>(),
  }),
}
