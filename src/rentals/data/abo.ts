import { type Day, dayOf } from '../../core/data/dates.ts'
import { addUnder, latinise } from '../../platform/data.ts'
import type { BankAccount } from './bankAccount.ts'

export interface Order {
  payee: BankAccount
  /** Kč. */
  price: number
  due: Date
  variableSymbol: string
  message: string
}

const zeros = (value: string | number, length: number) => String(value).padStart(length, '0')
const heller = (price: number) => Math.round(price * 100)
const account = ({ prefix, number }: BankAccount) => `${prefix}-${number}`
const short = (day: Day) => day.slice(8) + day.slice(5, 7) + day.slice(2, 4)
/** Banks read it in their own code page, where these letters alone are the same. */
const plain = (text: string) =>
  latinise(text)
    .toUpperCase()
    .replace(/[^A-Z0-9 /.,-]/g, ' ')
    .trim()

/** The batch of payment orders that Czech banks take, "ABO": a group for each day on which money is to go. */
export function aboFile(payer: BankAccount, client: string, orders: readonly Order[], today: Date): string {
  if (!orders.length) return ''
  const now = dayOf(today)
  const groups = new Map<Day, Order[]>()
  for (const order of orders) {
    // no bank pays yesterday
    const day = dayOf(order.due) < now ? now : dayOf(order.due)
    addUnder(groups, day, order)
  }
  const lines = [
    `UHL1${short(now)}${plain(client).slice(0, 20).padEnd(20)}${zeros(0, 10)}001999${zeros(0, 12)}`,
    `1 1501 001000 ${payer.bank}`,
  ]
  for (const [day, items] of [...groups].sort(([one], [other]) => (one < other ? -1 : 1))) {
    const sum = items.reduce((total, { price }) => total + heller(price), 0)
    lines.push(`2 ${account(payer)} ${zeros(sum, 14)} ${short(day)}`, ...items.map(itemLine), '3 +')
  }
  return [...lines, '5 +', ''].join('\r\n')
}

function itemLine({ payee, price, variableSymbol, message }: Order): string {
  const words = plain(message).slice(0, 35)
  const said = words && ` AV:${words}`
  return `${account(payee)} ${zeros(heller(price), 15)} ${zeros(variableSymbol, 10)} ${payee.bank}0000 ${zeros(0, 10)}${said}`
}

/** How many payments the bank is told to make; only a line of these begins with an account. */
export const ordersIn = (file: string): number => file.match(/^\d+-/gm)?.length ?? 0
