import { computed, shallowReactive } from 'vue'
import type { AnyField } from '../../../platform/data.ts'
import { inSchema } from './paths.ts'

/** Any record's schema. */
export interface FormSchema extends AnyField {
  pick(...paths: never[]): AnyField
}

/** What a field holds before anybody has filled it in. */
export type Initial = (isNew: boolean) => unknown

/** A field as the form shows it. */
export interface ShownField {
  path: string
  label: string | undefined
  initial: Initial
}

export type FormFields = ReturnType<typeof fieldsOf>

/** Which fields of a schema belong to the form, and what they are called there: its `own`, and all that it shows. */
export function fieldsOf(whole: () => FormSchema, own: () => readonly string[]) {
  /** By whatever shows them. Rows change places, so two may name one path for a moment. */
  const shown = shallowReactive(new Map<symbol, ShownField>())
  const labels = computed(() => new Map([...shown.values()].map(({ path, label }) => [path, label])))
  const paths = computed(() => [...new Set([...own(), ...labels.value.keys()])])
  /** Without those that lie inside another: a list is sent whole. */
  const outermost = computed(() =>
    paths.value.filter(path => !paths.value.some(other => path.startsWith(`${other}.`) && path !== other)),
  )
  /** Of the form's fields alone, by the form's names. */
  const schema = computed(() => {
    let picked = whole().pick(...(paths.value.map(inSchema) as never[]))
    for (const [path, label] of labels.value) if (label) picked = named(picked, inSchema(path).split('.'), label)
    return picked
  })
  const fieldAt = (path: string) => memberAt(whole(), inSchema(path))
  const shows = (path: string) => labels.value.has(path)
  const labelOf = (path: string) => labels.value.get(path) ?? fieldAt(path).rules.label

  return { own, shown, paths, outermost, schema, fieldAt, labelOf, shows }
}

function memberAt(schema: AnyField, path: string): AnyField {
  return path.split('.').reduce((field, step) => {
    const member = field.rules.inner?.[step]
    if (!member) throw new Error(`The form's schema has no field ${path}`)
    return member
  }, schema)
}

/** The same schema with another name for one field, so that its messages call it as the form does. */
function named(field: AnyField, [step, ...rest]: string[], label: string): AnyField {
  const member = step && field.rules.inner?.[step]
  if (!member) return field.with({ label })
  return field.with({ inner: { ...field.rules.inner, [step]: named(member, rest, label) } })
}
