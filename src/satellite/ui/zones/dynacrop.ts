import { getterOf, stateOf } from '../../../platform/browser.ts'

export const state = () => stateOf('dynacropStore')
export const selectedZonation = () => getterOf('dynacropStore/selectedZonationObj')
