export interface BankAccount {
  prefix: string
  number: string
  bank: string
}

/** The last digit of each part guards the others: with these weights the sum is a multiple of 11. */
const weights = [6, 3, 7, 9, 10, 5, 8, 4, 2, 1]
const holds = (digits: string): boolean =>
  [...digits.padStart(10, '0')].reduce((sum, digit, i) => sum + Number(digit) * weights[i]!, 0) % 11 === 0

/** "19-2000145399/0800", if a bank can have such an account. */
export function readBankAccount(text: string | null | undefined): BankAccount | undefined {
  const [, prefix = '', number = '', bank = ''] =
    /^(?:(\d{0,6})-)?(\d{2,10})\/(\d{4})$/.exec((text ?? '').replace(/\s/g, '')) ?? []
  const isNumber = number.replace(/0/g, '').length >= 2 && holds(number) && holds(prefix)
  return isNumber ? { prefix: prefix.padStart(6, '0'), number: number.padStart(10, '0'), bank } : undefined
}

/** What a lease takes as an account: digits in their places, whether or not a bank knows them. */
export const bankAccountRule = (text: string | null | undefined): true | string =>
  !text || /^(\d*-?)\d+\/\d+$/.test(text) || 'packages.ui-rentals.components.RentalForm.validations.bankAccountNumber'

/** Whether a bank can carry it with a payment. */
export const isVariableSymbol = (text: string | null | undefined): boolean => /^\d{0,10}$/.test(text?.trim() ?? '')
