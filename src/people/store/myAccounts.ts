/** An account that this device remembers; it says who may be offered, the server decides who may enter. */
export interface MyAccount {
  _id: string
  name?: string | undefined
  email?: string | undefined
}

const KEY = 'orvana.myAccounts'

export function readMyAccounts(): MyAccount[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]')
    return Array.isArray(stored) ? (stored as MyAccount[]) : []
  } catch {
    return []
  }
}

export const writeMyAccounts = (accounts: readonly MyAccount[]): void =>
  localStorage.setItem(KEY, JSON.stringify(accounts))

export const forgetMyAccounts = (): void => localStorage.removeItem(KEY)
