import { area } from '../platform/browser.ts'

export default area({
  name: 'shell',
  layouts: {
    Darker_background_layout: () => import('./ui/layouts/FarmLayout.vue'),
  },
})
