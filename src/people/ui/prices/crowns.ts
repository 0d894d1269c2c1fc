import { formatNumber2Digits } from '../../../core/data/formatting.ts'

/** "1 234,50 Kč", kept on one line. */
export const crowns = (amount: number): string => [formatNumber2Digits(amount), 'Kč'].join('\u00a0')
