/*
 * Applies the rules that may depend on the record around a field: conditions for being required,
 * and checks. `brokenRules` walks the value along with its schema and collects the faults; below
 * the root it enters only fields for which `isRuled` finds a rule in them or further down.
 */
import type { AnyField, Owner } from './fields.ts'
import { isRecord } from './free.ts'
import type { Fault } from './messages.ts'
import { isHuge } from './rows.ts'

/**
 * Answers are kept for each field, so they hold only as long as its rules stay as they were.
 */
const ruled = new WeakMap<AnyField, boolean>()

/** Whether the field or one below it has a rule that looks at the record around it. */
export function isRuled(field: AnyField): boolean {
  let answer = ruled.get(field)
  if (answer === undefined) {
    const { requiredWhen, checks, inner } = field.rules
    answer = !!requiredWhen || !!checks || Object.values(inner ?? {}).some(isRuled)
    ruled.set(field, answer)
  }
  return answer
}

/** Faults against the rules of single fields. In a value that is `wrong` otherwise, a rule may well stumble. */
export function brokenRules(root: AnyField, value: unknown, wrong: boolean): Fault[] {
  const faults: Fault[] = []

  function visit(field: AnyField, value: unknown, owner: Owner, path: PropertyKey[]) {
    const { checks = [], inner } = field.rules
    const requiredWhen = field.rules.requiredWhen as ((owner: Owner) => boolean) | undefined
    // Checks are not asked about an absent value, so they need not expect null.
    if (value === undefined || value === null) {
      if (ask(() => requiredWhen?.(owner))) faults.push({ path, type: 'required', field })
      return
    }
    for (const check of checks as ((value: unknown, owner: Owner) => true | string)[]) {
      // A check that throws in a value already wrong counts as passed.
      const answer = ask(() => check(value, owner)) ?? true
      if (answer !== true) faults.push({ path, type: answer, field, value })
    }
    // Entries get the owner of the list, while a record's members get that record.
    if (field.kind === 'list' && Array.isArray(value) && isRuled(inner!.$!) && !isHuge(field, value))
      value.forEach((entry, i) => visit(inner!.$!, entry, owner, [...path, i]))
    if (field.kind === 'record' && isRecord(value))
      for (const [name, member] of Object.entries(inner!))
        if (isRuled(member)) visit(member, value[name], value, [...path, name])
  }

  function ask<T>(rule: () => T): T | undefined {
    try {
      return rule()
    } catch (error) {
      if (!wrong) throw error
      return undefined
    }
  }

  visit(root, value, {}, [])
  return faults
}
