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
 * between the digits. The last digit follows from the others, so a mistyped number is none.
 */
export function companyNumber(typed: string): string | undefined {
  const digits = typed.replace(/\s/g, '')
  if (!/^\d{1,8}$/.test(digits)) return undefined
  const number = digits.padStart(8, '0')
  const sum = [...number.slice(0, 7)].reduce((total, digit, i) => total + Number(digit) * (8 - i), 0)
  return (11 - (sum % 11)) % 10 === Number(number[7]) ? number : undefined
}

/** Nothing for a number that no company has. */
export const getGovData = method('Orvana_GetGovData', {
  args: [text().max(20)],
  may: 'signedIn',
  on: 'server',
  gives: as<GovData | undefined>(),
})
