// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { act } from '../../platform/browser.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { aboFile } from '../data/abo.ts'
import { readBankAccount } from '../data/bankAccount.ts'
import paymentsStore from './paymentsStore.ts'

vi.mock('../../widgets/offers.ts', () => ({ feedback: vi.fn(), saveFile: vi.fn() }))

test('whoever takes a file to the bank hears how many payments that has, whatever the list had', async () => {
  freshStores({ paymentsStore })
  const day = new Date('2026-10-01')
  const [payer, payee] = ['19-2000145399/0800', '1011038930/5500'].map(account => readBankAccount(account)!)
  const order = { payee: payee!, price: 1250, due: day, variableSymbol: '', message: '' }
  // Answers the store's call with a file of two orders. The list of the fresh store is empty, so 2
  // can only come from the file.
  setRoad(async () => aboFile(payer!, 'Lhota', [order, order], day))
  expect(await act('paymentsStore/generateAboForAllPayments', { start_date: day, end_date: day })).toBe(2)
})
