import { t } from '../../platform/data.ts'

/** What has to be filled in before an account's form is sent; each gives true or what to mend. */
export const filled = (typed: string) => typed.trim() !== '' || t('accounts.required')
export const isEmail = (typed: string) => /^[^\s@]+@[^\s@]+\.\w{2,}$/.test(typed.trim()) || t('accounts.emailInvalid')
export const longEnough = (typed: string) => typed.length >= 8 || t('accounts.signUp.passwordHint')
