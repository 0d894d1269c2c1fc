import { computed, type InjectionKey, reactive, ref, shallowReactive, watch } from 'vue'
import { type AnyField, copy, type Detail, same } from '../../../platform/data.ts'
import { inSchema, isBlank, setAt, valueAt, withoutBlankRows } from './values.ts'

type Values = Record<string, unknown>

/** Any record's schema. */
export interface FormSchema extends AnyField {
  pick(...paths: never[]): AnyField
}

interface Given {
  schema(): FormSchema
  /** The stored document; it may change while somebody types. */
  document(): object | undefined
  /** Paths that belong to the form beside those that have an input. */
  fields(): readonly string[]
}

/** What a field holds before anybody has filled it in. */
type Initial = (isNew: boolean) => unknown

/** What a form and its inputs know of each other. */
export interface FormState extends ReturnType<typeof useFormState> {
  /** A choice has been made, or a text left. */
  settled(): void
}
export const formState: InjectionKey<FormState> = Symbol('the form around an input')

export function useFormState(given: Given) {
  const labels = shallowReactive(new Map<string, string | undefined>())
  const initials = new Map<string, Initial>()
  const stored = ref<Values>({})
  const values = ref<Values>({})
  const tried = ref(false)
  const left = reactive(new Set<string>())
  const refused = reactive(new Map<string, string>())

  const paths = computed(() => [...new Set([...given.fields(), ...labels.keys()])])
  /** Without those that lie inside another: a list is sent whole. */
  const outermost = computed(() =>
    paths.value.filter(path => !paths.value.some(other => path.startsWith(`${other}.`) && path !== other)),
  )
  const schema = computed(() => {
    let picked = given.schema().pick(...(paths.value.map(inSchema) as never[]))
    for (const [path, label] of labels) if (label) picked = named(picked, inSchema(path).split('.'), label)
    return picked
  })
  const isNew = () => valueAt(stored.value, '_id') === undefined

  function begin(): Values {
    const fresh = copy(given.document() ?? {}) as Values
    for (const path of given.fields()) makeRecords(fresh, path)
    for (const [path, initial] of initials) fill(fresh, path, initial)
    return fresh
  }

  /** A required record is there from the start: what it lacks is told at its own fields. */
  function makeRecords(document: Values, path: string): void {
    for (const { index } of path.matchAll(/\./g)) {
      const above = path.slice(0, index)
      const { kind, rules } = fieldAt(given.schema(), inSchema(above))
      if (kind === 'record' && !rules.optional && valueAt(document, above) === undefined) setAt(document, above, {})
    }
  }

  function fill(document: Values, path: string, initial: Initial): void {
    makeRecords(document, path)
    if (valueAt(document, path) !== undefined) return
    const value = initial(document._id === undefined)
    if (value !== undefined) setAt(document, path, copy(value))
  }

  function reset(): void {
    values.value = copy(stored.value)
    tried.value = false
    left.clear()
    refused.clear()
  }

  stored.value = begin()
  reset()
  watch(given.document, () => {
    const next = begin()
    const isOther = next._id !== stored.value._id
    // what is being typed is never taken away by a change from elsewhere
    const untouched = paths.value.filter(path => same(valueAt(values.value, path), valueAt(stored.value, path)))
    stored.value = next
    if (isOther) return reset()
    for (const path of untouched) {
      const value = valueAt(next, path)
      if (!same(value, valueAt(values.value, path))) setAt(values.value, path, copy(value))
    }
  })

  /** A blank row says nothing, so it also lacks nothing. */
  const inBlankRow = (path: string) =>
    [...path.matchAll(/\.\d+(?=\.|$)/g)].some(({ 0: row, index }) =>
      isBlank(valueAt(values.value, path.slice(0, index + row.length))),
    )
  const faults = computed<Detail[]>(() =>
    schema.value.faults(values.value, { insert: isNew() }).filter(({ name }) => !inBlankRow(name)),
  )
  /** An open row that is still blank is no change either. */
  const differs = (path: string, value: unknown) => {
    const before = valueAt(stored.value, path)
    return !same(value, before) && !(isBlank(value) && isBlank(before))
  }
  const changed = computed(() => outermost.value.some(path => differs(path, valueAt(values.value, path))))

  return {
    values,
    tried,
    refused,
    faults,
    changed,
    reset,
    field: (path: string): AnyField => fieldAt(given.schema(), inSchema(path)),
    has: (path: string): boolean => labels.has(path),
    value: (path: string) => valueAt(values.value, path),
    set(path: string, value: unknown) {
      refused.delete(path)
      setAt(values.value, path, value === '' || value === null ? undefined : value)
    },
    leave: (path: string) => void left.add(path),
    /** What is wrong with a field, once somebody has left it filled in or wanted to save. */
    complaint(path: string): string | undefined {
      const told = tried.value || (left.has(path) && !isBlank(valueAt(values.value, path)))
      return refused.get(path) ?? (told ? faults.value.find(({ name }) => name === path)?.message : undefined)
    },
    join(path: string, label: string | undefined, initial: Initial) {
      labels.set(path, label)
      initials.set(path, initial)
      fill(stored.value, path, initial)
      fill(values.value, path, initial)
    },
    part(path: string) {
      labels.delete(path)
      initials.delete(path)
    },
    /** The tidy values of the form's fields; null empties a field that was filled in before. */
    result(): Values {
      const tidy = schema.value.clean(withoutBlankRows(values.value), { insert: isNew() }) as Values
      for (const path of outermost.value)
        if (valueAt(tidy, path) === undefined && !isBlank(valueAt(stored.value, path))) setAt(tidy, path, null)
      return tidy
    },
    /** Of a result what differs from the stored document, by dotted paths. */
    changes: (result: Values): Values =>
      Object.fromEntries(
        outermost.value
          .map(path => [path, valueAt(result, path)] as const)
          .filter(([path, value]) => differs(path, value))
          .map(([path, value]) => [path, value ?? null]),
      ),
    /** These values are stored now; what was typed since counts as a change again. */
    keep(sent: Values) {
      for (const path of outermost.value) setAt(stored.value, path, copy(valueAt(sent, path)))
    },
  }
}

function fieldAt(schema: AnyField, path: string): AnyField {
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
