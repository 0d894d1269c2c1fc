import { formatNumber2Digits, wholeNumber } from '../../../core/data/formatting.ts'

/** "1 234,50 Kč", kept on one line. */
export const crowns = (amount: number | undefined): string => [formatNumber2Digits(amount, '0'), 'Kč'].join('\u00a0')

/** "1 235": four columns of them fit on a phone, whose heading says the unit. */
export const wholeCrowns = (amount: number | undefined): string => wholeNumber(amount) || '0'
