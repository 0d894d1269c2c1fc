import { Users } from '../users.ts'

/** So long a farm is new. Somebody may found any number of them, so they have a part of what costs all of us something. */
export const NEW = 30 * 86_400_000

export interface OfFarm {
  _id?: string | undefined
  companyOwnerId?: string | null | undefined
}

/** When the farm of somebody was founded, if it is new. */
export function newFarmSince({ _id, companyOwnerId }: OfFarm, now = Date.now()): Date | undefined {
  const founder = companyOwnerId ?? _id
  const since = founder && Users.findOne(founder)?.createdAt
  return since && now - +since < NEW ? since : undefined
}
