import { Users } from '../../../accounts/data/users.ts'
import { currentCaller, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { asUser, unseal } from '../../../platform/server.ts'
import type { ExtractKind, PlatUserRecord } from '../../data/platUserData.ts'
import type { OfficeAccount } from './office.ts'

/** Who has agreed that extracts of a kind are bought for a parcel. */
export const payerFor = (record: PlatUserRecord, kind: ExtractKind): string =>
  record[`${kind}_agreed_by`] ?? record.user_id

export function belongsTo(payer: string, farm: string | null | undefined): boolean {
  const { companyId, deleted } = Users.findOne(payer) ?? {}
  return !deleted && (!farm || companyId === farm)
}

/** Whether somebody still belongs to the farm and may spend its money. */
export function mayPay(payer: string, farm: string | null | undefined): boolean {
  return belongsTo(payer, farm) && asUser(payer, () => userIsInRoleOrIsCompanyAdmin('real_estate.edit'))
}

/** Extracts are watched for the farm, and whoever was to pay for them no longer may. */
export const lacksPayer = (record: PlatUserRecord, kind: ExtractKind): boolean =>
  record[`check_${kind}_changes`] && !mayPay(payerFor(record, kind), record.company_id)

/** What the caller has entered in his settings. */
export function accountOfCaller(): OfficeAccount {
  const { username, password } = Users.findOne(currentCaller().userId)?.profile?.cuzk ?? {}
  return { username, ...(password && { password: unseal(password), entered: password }) }
}
