import { computed, ref } from 'vue'
import { copy, same } from '../../../platform/data.ts'
import { isBlank, withoutBlankRows } from './blank.ts'
import type { FormFields, ShownField } from './formFields.ts'
import { rowsAbove, setAt, valueAt, type Values } from './paths.ts'

/** What has changed since editing began: by dotted paths the new values, and what stood there before. */
export interface Edits {
  changes: Values
  before: Values
}

export type TypedValue = [path: string, now: unknown, before: unknown]

export type WorkingCopy = ReturnType<typeof useWorkingCopy>

/** What is typed into a form, and how it differs from the stored document. */
export function useWorkingCopy(
  document: () => object | undefined,
  { own, shown, paths, outermost, schema, fieldAt }: FormFields,
) {
  /** What counts as unchanged; of a new document what its form begins with. */
  const stored = ref<Values>({})
  /** What editing began with; a colleague's change to a field that is being edited doesn't reach it. */
  const began = ref<Values>({})
  const values = ref<Values>({})
  const isNew = () => valueAt(stored.value, '_id') === undefined

  /** The document as it stands now, with what its empty fields begin with. */
  function opened(): Values {
    const fresh = copy(document() ?? {}) as Values
    for (const path of own()) makeRecords(fresh, path)
    for (const field of shown.values()) fillStored(fresh, field)
    return fresh
  }

  /** A required record is there from the start: what it lacks is told at its own fields. */
  function makeRecords(target: Values, path: string): void {
    for (const { index } of path.matchAll(/\./g)) {
      const above = path.slice(0, index)
      const { kind, rules } = fieldAt(above)
      if (kind === 'record' && !rules.optional && valueAt(target, above) === undefined) setAt(target, above, {})
    }
  }

  function fill(target: Values, { path, initial }: ShownField): void {
    makeRecords(target, path)
    if (valueAt(target, path) !== undefined) return
    const value = initial(target._id === undefined)
    if (value !== undefined) setAt(target, path, copy(value))
  }

  function fillStored(target: Values, field: ShownField): void {
    // a row that has just been added isn't stored yet
    if (rowsAbove(field.path).every(row => valueAt(target, row) !== undefined)) fill(target, field)
  }

  /** A field is shown from now on, and begins as its input says. */
  function show(field: ShownField): void {
    for (const known of [stored.value, began.value]) fillStored(known, field)
    fill(values.value, field)
  }

  /** Back to what is stored; a new document begins again. */
  function reset(): void {
    if (isNew()) stored.value = opened()
    values.value = copy(stored.value)
    began.value = copy(stored.value)
  }

  /** Takes over what has changed elsewhere. False: that is another document, and the form has to begin again. */
  function follow(): boolean {
    const next = opened()
    const isSame = next._id === stored.value._id
    // what is being typed is never taken away by a change from elsewhere
    const untouched = paths.value.filter(path => same(valueAt(values.value, path), valueAt(stored.value, path)))
    stored.value = next
    if (!isSame) return false
    for (const path of untouched) {
      const value = valueAt(next, path)
      setAt(began.value, path, copy(value))
      if (!same(value, valueAt(values.value, path))) setAt(values.value, path, copy(value))
    }
    return true
  }

  /** An open row that is still blank is no change either. */
  const differs = (path: string, value: unknown) => {
    const before = valueAt(stored.value, path)
    return !same(value, before) && !(isBlank(value) && isBlank(before))
  }
  const changed = computed(() => outermost.value.some(path => differs(path, valueAt(values.value, path))))

  /** The tidy values of the form's fields; null empties a field that was filled in before. */
  function result(): Values {
    const tidy = schema.value.clean(withoutBlankRows(values.value), { insert: isNew() }) as Values
    for (const path of outermost.value)
      if (valueAt(tidy, path) === undefined && !isBlank(valueAt(stored.value, path))) setAt(tidy, path, null)
    return tidy
  }

  /** Of a result what differs from the stored document, by dotted paths. */
  const changes = (result: Values): Values =>
    Object.fromEntries(
      outermost.value
        .map(path => [path, valueAt(result, path)] as const)
        .filter(([path, value]) => differs(path, value))
        .map(([path, value]) => [path, value ?? null]),
    )

  function edits(result: Values): Edits {
    const now = changes(result)
    // a row that was offered blank was never there
    const known = withoutBlankRows(began.value) as Values
    const before = Object.keys(now).map(path => [path, copy(valueAt(known, path)) ?? null])
    return { changes: now, before: Object.fromEntries(before) as Values }
  }

  /** What was typed with what stood there before, for whoever has to go on with it in another page. */
  const typed = (): TypedValue[] =>
    outermost.value
      .filter(path => differs(path, valueAt(values.value, path)))
      .map(path => [path, copy(valueAt(values.value, path)), copy(valueAt(began.value, path))])
  function goOn(left: readonly TypedValue[]): void {
    for (const [path, now, before] of left) {
      setAt(values.value, path, now ?? undefined)
      // so a colleague's change since then is noticed
      setAt(began.value, path, before ?? undefined)
    }
  }

  /** This is stored now, whoever wrote it; what is typed stays, and counts as a change where it differs. */
  function keep(path: string, value: unknown): void {
    for (const known of [stored.value, began.value]) setAt(known, path, copy(value) ?? undefined)
  }

  reset()
  return { values, isNew, show, reset, follow, changed, result, changes, edits, typed, goOn, keep }
}
