import { wholeNumber } from '../../../core/data/formatting.ts'

/** "1 235": four columns of them fit on a phone, whose heading says the unit. */
export const wholeCrowns = (amount: number | undefined): string => wholeNumber(amount) || '0'
