/*
 * Checks which account numbers are accepted and the exact text of a payment batch. Accounts that
 * readBankAccount has parsed go into aboFile, and ordersIn counts the payments in what comes out.
 */
import { expect, test } from 'vitest'
import { aboFile, ordersIn } from './abo.ts'
import { bankAccountRule, readBankAccount } from './bankAccount.ts'

// Each part's weighted digits must sum to a multiple of 11: prefix 19 gives 1*2 + 9*1 = 11, but 18
// gives 10. Ten zeros pass that sum, yet are refused for want of two digits other than zero.
test.each([
  ['19-2000145399/0800', '000019-2000145399/0800'],
  ['1011038930/5500', '000000-1011038930/5500'],
  ['1011038931/5500', undefined], // one digit wrong
  ['18-2000145399/0800', undefined],
  ['1011038930', undefined],
  ['0000000000/0100', undefined],
  [null, undefined],
])('the account %s', (text, written) => {
  const found = readBankAccount(text)
  expect(found && `${found.prefix}-${found.number}/${found.bank}`).toBe(written)
})

test('an account may be typed before it is right', () => {
  expect(['', '-12/1', '19-2000145399/0800'].map(bankAccountRule)).toEqual([true, true, true])
  // A refusal is a message key, which is truthy too, so only a comparison with true tells them
  // apart.
  expect(['1011038930', '12 3/0100'].map(text => bankAccountRule(text) === true)).toEqual([false, false])
})

test('the file has a group for each day, and pays what is late today', () => {
  const payer = readBankAccount('19-2000145399/0800')!
  const payee = readBankAccount('1011038930/5500')!
  const order = (price: number, due: string, variableSymbol: string) => ({
    payee,
    price,
    due: new Date(`${due}T00:00Z`),
    variableSymbol,
    message: 'Pachtovné 2025',
  })
  const orders = [
    order(1250, '2025-09-30', '2025001'),
    order(980.5, '2025-09-30', '2025002'),
    order(1, '2025-01-05', ''),
  ]
  const file = aboFile(payer, 'Zemědělské družstvo Lhota', orders, new Date('2025-09-15T10:00Z'))
  expect(ordersIn(file)).toBe(3)
  // The January order moves to today's group, 150925, which comes first. September's sum is in
  // heller: 125000 + 98050 = 223050.
  expect(file.split('\r\n')).toEqual([
    'UHL1150925ZEMEDELSKE DRUZSTVO 0000000000001999000000000000',
    '1 1501 001000 0800',
    '2 000019-2000145399 00000000000100 150925',
    '000000-1011038930 000000000000100 0000000000 55000000 0000000000 AV:PACHTOVNE 2025',
    '3 +',
    '2 000019-2000145399 00000000223050 300925',
    '000000-1011038930 000000000125000 0002025001 55000000 0000000000 AV:PACHTOVNE 2025',
    '000000-1011038930 000000000098050 0002025002 55000000 0000000000 AV:PACHTOVNE 2025',
    '3 +',
    '5 +',
    '',
  ])
  expect(aboFile(payer, 'x', [], new Date())).toBe('')
})
