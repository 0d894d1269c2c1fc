import { service } from '../../../platform/server.ts'
import type { Portal } from './portal.ts'
import { samplePortal } from './samplePortal.ts'

export const thePortal = service<Portal>('portal', {
  title: 'eagri.services.portal',
  real: () => undefined,
  sample: samplePortal(),
  lacks: 'eagri.services.portalOff',
})
