import { area } from '../platform/browser.ts'
import { components, dialogs, stores } from './ui/registered.ts'

export default area({ name: 'widgets', components, dialogs, stores })
