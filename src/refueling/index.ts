import { area } from '../platform/browser.ts'

export default area({
  name: 'refueling',
})
