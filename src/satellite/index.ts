import { area } from '../platform/browser.ts'

export default area({
  name: 'satellite',
  stores: {
    dynacropStore: () => import('./store/dynacropStore.ts'),
    imageryStore: () => import('./store/imageryStore.ts'),
  },
})
