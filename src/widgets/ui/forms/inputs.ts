import type { AnyField, Choice, Hint } from '../../../platform/data.ts'
import { Patterns, t } from '../../../platform/data.ts'

export type Input =
  'hidden' | 'rows' | 'search' | 'select' | 'colour' | 'date' | 'datetime' | 'number' | 'flag' | 'textarea' | 'text'

/** Asks for the choices that fit what was typed; at first with an empty text. */
export type Search = (text: string) => Promise<readonly Choice[]>

/** Which input a field is filled in with. */
export function inputOf({ kind, rules }: AnyField, hint: Hint): Input {
  if (hint.hidden || hint.kind === 'hidden') return 'hidden'
  if (hint.search) return 'search'
  if (hint.options || rules.allowed || hint.kind === 'select') return 'select'
  if (hint.kind === 'color') return 'colour'
  if (hint.kind === 'datetime') return 'datetime'
  if (kind === 'list') return 'rows'
  if (kind === 'date' || kind === 'flag') return kind
  if (kind === 'number' || kind === 'whole') return 'number'
  return hint.rows ? 'textarea' : 'text'
}

/** Choices of a table are named by keys of texts; a function gives finished labels, among them names that users typed. */
export function choicesOf({ rules }: AnyField, { options, firstOption }: Hint): Choice[] {
  const choices =
    typeof options === 'function'
      ? options()
      : (options ?? rules.allowed?.map(value => ({ label: String(value), value })) ?? []).map(choice => ({
          ...choice,
          label: t(choice.label),
        }))
  return typeof firstOption === 'string' ? [{ label: t(firstOption), value: null }, ...choices] : [...choices]
}

const ID = /^[\da-f]{24}$/

/**
 * What was chosen once and has been deleted since is no choice any more, and would show as its code. Without any choices
 * they are still to come.
 */
export function withDeleted(choices: readonly Choice[], chosen: unknown): readonly Choice[] {
  const gone = [chosen].flat().filter(id => ID.test(String(id)) && !choices.some(({ value }) => value === id))
  const label = choices.length ? t('widgets.form.deleted') : '…'
  return [...choices, ...gone.map(value => ({ value, label }))]
}

/** What the keyboard of a phone and the browser's memory should offer. */
export function typeOf({ rules }: AnyField, hint: Hint): string {
  if (rules.secret || hint.kind === 'password') return 'password'
  const pattern = String(rules.pattern)
  if (hint.kind === 'email' || pattern === String(Patterns.email) || pattern === String(Patterns.emailWithTLD))
    return 'email'
  if (hint.kind === 'tel' || pattern === String(Patterns.phone)) return 'tel'
  return 'text'
}
