import { as, method, text } from '../../platform/data.ts'

/** A company as the public business register has it. */
export interface GovData {
  data: {
    name: string
    address: {
      ruian: {
        /** Lines of the address, street and house number first. */
        formatted: string[]
        data: { city: string; postal_code: string }
      }
    }
  }
  vat?: { data: { dic: string } }
}

/**
 * A company identification number in its eight digits. People leave the zeros at its beginning out, and put spaces
 * between the digits.
 */
export function companyNumber(typed: string): string | undefined {
  const digits = typed.replace(/\s/g, '')
  return /^\d{1,8}$/.test(digits) ? digits.padStart(8, '0') : undefined
}

/** Nothing for a number that no company has. */
export const getGovData = method('Orvana_GetGovData', {
  args: [text().max(20)],
  may: 'signedIn',
  on: 'server',
  gives: as<GovData | undefined>(),
})
