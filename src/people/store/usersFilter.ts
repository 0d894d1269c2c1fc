/*
 * Picks the users who meet every given condition: branch, id and custom attributes. Within one
 * condition any of the chosen values will do. `fits` compares a single attribute, forgiving
 * differences of spacing and of whatever `latinise` evens out when both sides are text.
 */
import type { User } from '../../accounts/data/users.ts'
import { latinise } from '../../platform/data.ts'

export interface UsersFilter {
  companyBranch?: readonly string[] | undefined
  users?: readonly string[] | undefined
  /** Chosen value or values by attribute. */
  customAttributes?: Readonly<Record<string, unknown>> | undefined
}

const plain = (text: string) => latinise(text).replace(/\s+/g, ' ').trim()

/**
 * A blank text asks for nothing and passes. Against a chosen list, one shared value is enough:
 * ['V1', 'V2'] fits a person who has ['V3', 'V1'].
 */
function fits(chosen: unknown, value: unknown): boolean {
  if (typeof chosen === 'string' && !chosen.trim()) return true
  if (typeof chosen === 'string' && typeof value === 'string') return plain(chosen) === plain(value)
  if (!Array.isArray(chosen)) return value === chosen
  return [value].flat().some(one => chosen.includes(one))
}

/** Conditions that are empty let everybody pass. */
export function usersByFilter<U extends User>(users: readonly U[], filter: UsersFilter | undefined): U[] {
  // Defaults make a missing filter and a missing condition the same as an empty one.
  const { companyBranch = [], users: ids = [], customAttributes = {} } = filter ?? {}
  const attributes = Object.entries(customAttributes)
  return users.filter(({ _id, profile }) => {
    const values = profile?.custom_attributes
    return (
      (!companyBranch.length || companyBranch.includes(profile?.company_branch_id ?? '')) &&
      (!ids.length || ids.includes(_id)) &&
      (!attributes.length || (!!values && attributes.every(([id, chosen]) => fits(chosen, values[id]))))
    )
  })
}
