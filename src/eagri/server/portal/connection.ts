/*
 * Puts one land registry together from the ministry's answers to a farm's own account and from the
 * public register, which brings search and blocksOf.
 */
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { service } from '../../../platform/server.ts'
import { companyWithAccount } from '../../data/portal/portalAccounts.ts'
import { ownLand } from '../ministry/ownLand.ts'
import { publicLand } from '../publicLand/index.ts'
import type { Portal } from './portal.ts'
import { samplePortal } from './samplePortal.ts'

export const thePortal = service<Portal>('portal', {
  title: 'eagri.services.portal',
  // Spread last, publicLand wins wherever both have a method.
  real: () => ({ ...ownLand, ...publicLand }),
  sample: samplePortal(),
  lacks: 'eagri.services.portalOff',
  lacksNow: () => (companyWithAccount(ownerOfFarm()) ? undefined : 'eagri.services.portalOff'),
})
