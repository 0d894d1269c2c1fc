import { currentCaller } from '../rights/caller.ts'
import type { Permission } from '../rights/permissions.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../rights/rights.ts'
import type { AnyField, Doc, Input } from '../schema/schema.ts'
import { Failure, unauthorized } from './failure.ts'

/** The values that a list of fields describes; those that may be left out at the end are optional. */
export type Values<A extends readonly AnyField[]> = { [I in keyof A]: Doc<A[I]> }
export type Given<A extends readonly AnyField[]> = A extends readonly [
  ...infer Head extends readonly AnyField[],
  infer Last extends AnyField,
]
  ? undefined extends Input<Last>
    ? [...Given<Head>, Input<Last>?]
    : { [I in keyof A]: Input<A[I]> }
  : []

/** Who may call or subscribe. Of several permissions one suffices. */
export type May<A extends readonly unknown[]> =
  'everyone' | 'signedIn' | Permission | readonly Permission[] | ((...args: A) => boolean)

/**
 * Whether the arguments are taken in with unknown keys dropped, types converted and defaults filled; else they must fit
 * exactly. Of "changes" what is emptied arrives as null, for bodies that store only what they were sent.
 */
export type Clean = boolean | 'changes'

export interface Guarded {
  readonly name: string
  readonly args: readonly AnyField[]
  readonly may: May<never>
  readonly clean: Clean
}

export function allowed(door: Guarded, args: readonly unknown[]): boolean {
  const may = door.may
  if (may === 'everyone') return true
  if (typeof may === 'function') return (may as (...args: unknown[]) => boolean)(...args)
  if (!currentCaller().userId) return false
  if (may === 'signedIn') return true
  return (typeof may === 'string' ? [may] : may).some(userIsInRoleOrIsCompanyAdmin)
}

/** The arguments as the method's body may rely on them. */
export function accepted(door: Guarded, given: readonly unknown[]): unknown[] {
  if (
    given.length > door.args.length &&
    given.slice(door.args.length).some(extra => extra !== undefined && extra !== null)
  )
    throw new Failure(501, 'common.badArguments', { name: door.name, message: 'too many arguments' })
  return door.args.map((field, i) => {
    // an argument that was left out arrives as null when others follow it
    const value = field.rules.optional ? (given[i] ?? undefined) : given[i]
    try {
      return door.clean ? field.clean(value, { clearing: door.clean === 'changes' }) : field.strict(value)
    } catch (fault) {
      const { reason, details } = fault as { reason?: string; details?: unknown }
      throw new Failure(501, reason ?? 'common.badArguments', details)
    }
  })
}

export function admit(door: Guarded, given: readonly unknown[]): unknown[] {
  // a stranger learns nothing about the arguments
  const needsArgs = typeof door.may === 'function' && door.may.length > 0
  if (!needsArgs && !allowed(door, [])) throw unauthorized()
  const args = accepted(door, given)
  if (needsArgs && !allowed(door, args)) throw unauthorized()
  return args
}
