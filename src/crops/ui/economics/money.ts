import { formatNumber2Digits } from '../../../core/data/formatting.ts'

/** "1 234,50 Kč", kept on one line. */
export const crowns = (amount: number | undefined): string => [formatNumber2Digits(amount, '0'), 'Kč'].join('\u00a0')
