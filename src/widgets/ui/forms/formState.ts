import {
  computed,
  inject,
  type InjectionKey,
  nextTick,
  onBeforeUnmount,
  reactive,
  ref,
  shallowReactive,
  shallowRef,
  watch,
} from 'vue'
import { failureText, heldUp, revocable } from '../../../platform/browser.ts'
import { type AnyField, type ChangedMeanwhile, copy, type Detail, type Doc, same, t } from '../../../platform/data.ts'
import { feedback } from '../../store/feedback.ts'
import { pathsOf } from './inputs.ts'
import { inSchema, isBlank, setAt, valueAt, withoutBlankRows } from './values.ts'
import { whoseHolds, type WhoseHolds } from './whose.ts'

export type Values = Record<string, unknown>

/** Any record's schema. */
export interface FormSchema extends AnyField {
  pick(...paths: never[]): AnyField
}

/** What has changed since editing began: by dotted paths the new values, and what stood there before. */
export interface Edits {
  changes: Values
  before: Values
}

export interface FormGiven<S extends FormSchema> {
  /** What the form is about; `ActivitiesSchema.pick('type', 'note')` leaves out what it has no fields for. */
  schema: S | (() => S)
  /** The stored document, or what a new one begins with, which has no `_id`. It may change while somebody types. */
  document?: () => object | undefined
  /** Paths that belong to the form beside those that have an input; without this all of the schema. */
  fields?: () => readonly string[]
  /** For what is written elsewhere than in the form's own copy, as in a store: whether somebody has edited it. */
  changed?: () => boolean
  /** Stores the tidy values, in which null empties a field that was filled in before. What it throws is told. */
  save?(values: Doc<S>, edits: Edits): Promise<unknown>
  saved?(values: Doc<S>, answer: unknown): unknown
  /** `isShown`: the fault stands at a field already. */
  failed?: (reason: string, isShown: boolean) => void
  /** Saves by itself whenever a field has been changed. */
  saveOnChange?: () => boolean
}

/** A conflict, with what has happened where the names of the fields don't say it. */
type Conflict = ChangedMeanwhile & { what?: string }

/** What a field holds before anybody has filled it in. */
type Initial = (isNew: boolean) => unknown

interface Joined {
  path: string
  label: string | undefined
  initial: Initial
}

/** An input that shows a fault; its id is the field's name as far as the kit knows that. */
export interface Refusing {
  id: number | string
  errorMessages: readonly string[]
}

/** The element around the inputs. Rules that stand at an input itself are asked through it. */
export interface Frame {
  refusing(): readonly Refusing[]
  validate(): Promise<unknown>
  focusFault(): void
  /** Closes the dialog around it. */
  saved(): void
}

/** A form in the making: its working copy, what is wrong with it, and the way to store it. */
export type FormState<V extends object = Values> = Omit<ReturnType<typeof makeState>, 'values'> & {
  /** The working copy, which may be edited at will. */
  readonly values: V
}
export const formState: InjectionKey<FormState<object>> = Symbol('the form around an input')

/**
 * The working copy of a document with its checks and its saving; FormFrame, SchemaField and FormBar draw it.
 * A new document has an empty form, and what was typed outlives a failure.
 */
export function useFormState<S extends FormSchema>(given: FormGiven<S>): FormState<Partial<Doc<S>>> {
  return makeState(given)
}

/** Belongs to the form around it for as long as it is shown, and then tells what is wrong with the field. */
export function useFormField(
  path: () => string,
  label: () => string | undefined = () => undefined,
  initial: Initial = () => undefined,
): FormState<object> {
  const form = inject(formState)!
  const me = Symbol('a field')
  // choices may arrive later, and with them what the field begins with
  watch([path, label, () => initial(true)], () => form.join(me, { path: path(), label: label(), initial }), {
    immediate: true,
  })
  onBeforeUnmount(() => form.part(me))
  return form
}

/** Of "plates.0.number" the row "plates.0", and so on outwards. */
const rowsAbove = (path: string) =>
  [...path.matchAll(/\.\d+(?=\.|$)/g)].map(({ 0: row, index }) => path.slice(0, index + row.length))

function makeState(given: FormGiven<FormSchema>) {
  const whole = () => (typeof given.schema === 'function' ? given.schema() : given.schema)
  const ownFields = () => given.fields?.() ?? pathsOf(whole())
  /** Whatever shows a field. Rows change places, so two may name one path for a moment. */
  const joined = shallowReactive(new Map<symbol, Joined>())
  const labels = computed(() => new Map([...joined.values()].map(({ path, label }) => [path, label])))
  const stored = ref<Values>({})
  /** What editing began with; a colleague's change to a field that is being edited doesn't reach it. */
  const began = ref<Values>({})
  const values = ref<Values>({})
  const tried = ref(false)
  const busy = ref(false)
  const failure = ref('')
  /** A colleague has changed the same meanwhile, and somebody must choose. */
  const conflict = shallowRef<Conflict>()
  const left = reactive(new Set<string>())
  /** What the server would not take, with the value that it refused. */
  const refused = reactive(new Map<string, { message: string; value: unknown }>())
  const frame = shallowRef<Frame>()
  let again = false
  let revoke = () => {}
  /** Somebody has gone to another page while this one was being saved. */
  let isAbandoned = false

  const paths = computed(() => [...new Set([...ownFields(), ...labels.value.keys()])])
  /** Without those that lie inside another: a list is sent whole. */
  const outermost = computed(() =>
    paths.value.filter(path => !paths.value.some(other => path.startsWith(`${other}.`) && path !== other)),
  )
  const schema = computed(() => {
    let picked = whole().pick(...(paths.value.map(inSchema) as never[]))
    for (const [path, label] of labels.value) if (label) picked = named(picked, inSchema(path).split('.'), label)
    return picked
  })
  const isNew = () => valueAt(stored.value, '_id') === undefined

  function begin(): Values {
    const fresh = copy(given.document?.() ?? {}) as Values
    for (const path of ownFields()) makeRecords(fresh, path)
    for (const { path, initial } of joined.values()) fill(fresh, path, initial)
    return fresh
  }

  /** A required record is there from the start: what it lacks is told at its own fields. */
  function makeRecords(document: Values, path: string): void {
    for (const { index } of path.matchAll(/\./g)) {
      const above = path.slice(0, index)
      const { kind, rules } = fieldAt(whole(), inSchema(above))
      if (kind === 'record' && !rules.optional && valueAt(document, above) === undefined) setAt(document, above, {})
    }
  }

  function fill(document: Values, path: string, initial: Initial, isShown = false): void {
    // a row that has just been added isn't stored yet
    if (!isShown && rowsAbove(path).some(row => valueAt(document, row) === undefined)) return
    makeRecords(document, path)
    if (valueAt(document, path) !== undefined) return
    const value = initial(document._id === undefined)
    if (value !== undefined) setAt(document, path, copy(value))
  }

  /** Back to what is stored; a new document begins again. */
  function reset(): void {
    if (isNew()) stored.value = begin()
    values.value = copy(stored.value)
    began.value = copy(stored.value)
    failure.value = ''
    conflict.value = undefined
    tried.value = false
    left.clear()
    refused.clear()
  }

  reset()
  watch(
    () => given.document?.(),
    () => {
      const next = begin()
      const isOther = next._id !== stored.value._id
      // what is being typed is never taken away by a change from elsewhere
      const untouched = paths.value.filter(path => same(valueAt(values.value, path), valueAt(stored.value, path)))
      stored.value = next
      if (isOther) return reset()
      for (const path of untouched) {
        const value = valueAt(next, path)
        setAt(began.value, path, copy(value))
        if (!same(value, valueAt(values.value, path))) setAt(values.value, path, copy(value))
      }
    },
  )

  /** A blank row says nothing, so it also lacks nothing. */
  const inBlankRow = (path: string) => rowsAbove(path).some(row => isBlank(valueAt(values.value, row)))
  const faults = computed<Detail[]>(() =>
    schema.value.faults(values.value, { insert: isNew() }).filter(({ name }) => !inBlankRow(name)),
  )
  /** An open row that is still blank is no change either. */
  const differs = (path: string, value: unknown) => {
    const before = valueAt(stored.value, path)
    return !same(value, before) && !(isBlank(value) && isBlank(before))
  }
  const changed = computed(() => outermost.value.some(path => differs(path, valueAt(values.value, path))))

  /** A refusal holds for the value that was refused, wherever in the form that has been edited since. */
  const refusal = (path: string) => {
    const told = refused.get(path)
    return told && same(told.value, valueAt(values.value, path)) ? told.message : undefined
  }
  /** All that keeps the form from being stored, once somebody has tried to. */
  const told = computed<{ name: string; message?: string }[]>(() => {
    if (!tried.value) return []
    const known = new Map(faults.value.map(({ name, message }) => [name, message]))
    for (const path of refused.keys()) if (refusal(path)) known.set(path, refusal(path)!)
    // an input that only shows what is known of its field has no fault of its own
    const said = new Set([...faults.value.map(({ message }) => message), ...known.values()])
    const atInputs = (frame.value?.refusing() ?? []).filter(
      ({ id, errorMessages }) => !known.has(String(id)) && !errorMessages.some(message => said.has(message)),
    )
    return [
      ...[...known].map(([name, message]) => ({ name, message })),
      ...atInputs.map(({ id }) => ({ name: String(id) })),
    ]
  })
  /** What is wrong and stands at no field. */
  const unplaced = computed(() => [
    ...new Set(told.value.flatMap(({ name, message }) => (message && !labels.value.has(name) ? [message] : []))),
  ])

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
    const changed = changes(result)
    // a row that was offered blank was never there
    const known = withoutBlankRows(began.value) as Values
    const before = Object.keys(changed).map(path => [path, copy(valueAt(known, path)) ?? null])
    return { changes: changed, before: Object.fromEntries(before) as Values }
  }

  /** These values are stored now; what was typed since counts as a change again. */
  function keep(sent: Values) {
    for (const path of outermost.value) {
      setAt(stored.value, path, copy(valueAt(sent, path)))
      setAt(began.value, path, copy(valueAt(sent, path)))
    }
  }

  function complain(reason: string, isShown: boolean): false {
    given.failed?.(reason, isShown)
    void nextTick(() => frame.value?.focusFault())
    return false
  }

  /** True once it is stored. */
  async function submit(): Promise<boolean> {
    if (busy.value) {
      again = !!given.saveOnChange?.()
      return false
    }
    busy.value = true
    failure.value = ''
    conflict.value = undefined
    refused.clear()
    const isStored = await store().finally(() => (busy.value = false))
    if (!again) return isStored
    again = false
    return changed.value ? submit() : isStored
  }

  async function check(): Promise<boolean> {
    tried.value = true
    await frame.value?.validate()
    if (!told.value.length) return true
    const reason = unplaced.value[0] ?? told.value.find(({ message }) => message)?.message
    return complain(reason ?? t('widgets.form.unfinished'), !unplaced.value.length)
  }

  /** A method's own `call` may stand as `save`, and refuses an argument too many. */
  function handOver(tidy: Values): Promise<unknown> | undefined {
    const { save } = given
    if (save && save.length < 2) return (save as (values: Values) => Promise<unknown>)(tidy)
    return save?.(tidy, edits(tidy))
  }

  /** Nobody looks at the form any more: its own words would stand nowhere, and where it leads on he doesn't want to go. */
  function tellElsewhere(failed?: unknown): boolean {
    if (!failed) feedback('common.feedbacks.saved')
    else if ((failed as { error?: unknown }).error !== 'link.cancelled')
      feedback(`${t('common.feedbacks.errorDuringSaving')} (${failureText(failed)})`, 8000)
    return !failed
  }

  async function store(): Promise<boolean> {
    isAbandoned = false
    if (!(await check())) return false
    const sent = copy(values.value)
    const tidy = result()
    let answer: unknown
    try {
      const [work, takeBack] = revocable(() => handOver(tidy))
      revoke = takeBack
      answer = await work
    } catch (failed) {
      if (isAbandoned) return tellElsewhere(failed)
      const { details, error } = failed as { details?: unknown; error?: unknown }
      if (error === 'common.changedMeanwhile') {
        conflict.value = details as Conflict
        return complain(failureText(failed), true)
      }
      const known = Array.isArray(details) ? (details as Detail[]) : []
      const placed = known.filter(({ name }) => labels.value.has(name))
      for (const { name, message } of placed) refused.set(name, { message, value: copy(valueAt(sent, name)) })
      const isShown = known.length > 0 && placed.length === known.length
      if (!isShown) failure.value = failureText(failed)
      return complain(failureText(failed), isShown)
    }
    keep(sent)
    tried.value = false
    if (isAbandoned) return tellElsewhere()
    given.saved?.(tidy, answer)
    return true
  }

  /** Of what both have changed, the colleague's values or what was typed here. The rest is stored either way. */
  async function settle(whose: 'mine' | 'theirs'): Promise<boolean> {
    for (const [path, value] of Object.entries(conflict.value?.now ?? {})) {
      for (const known of [stored.value, began.value]) setAt(known, path, copy(value) ?? undefined)
      if (whose === 'theirs') setAt(values.value, path, copy(value) ?? undefined)
    }
    conflict.value = undefined
    const isStored = !changed.value || (await submit())
    if (isStored) frame.value?.saved()
    return isStored
  }

  return {
    /** The working copy, which may be edited at will. */
    get values(): Values {
      return values.value
    },
    get busy(): boolean {
      return busy.value
    },
    /** What is corrected while it is being stored would be lost when the form closes. */
    get locked(): boolean {
      return busy.value && !given.saveOnChange?.()
    },
    get changed(): boolean {
      return changed.value || !!given.changed?.()
    },
    get isNew(): boolean {
      return isNew()
    },
    /** Everything that the schema complains of, told or not. */
    get faults(): Detail[] {
      return faults.value
    },
    /** How many faults stand in the way, once somebody has tried to save. */
    get count(): number {
      return told.value.length
    },
    /** What no field shows: why saving failed, or that it waits for the connection. */
    get failure(): string {
      return failure.value || unplaced.value.join(' ') || heldUp(busy.value)
    },
    /** What to ask when others have changed the same meanwhile. */
    get conflict(): WhoseHolds | undefined {
      if (!conflict.value) return undefined
      const { who, fields, what } = conflict.value
      const names = fields.map(path =>
        t(labels.value.get(path) ?? fieldAt(whole(), inSchema(path)).rules.label ?? path),
      )
      return whoseHolds(who, what ?? names.join(', '))
    },
    settle,
    submit,
    /** Whoever closes the form while it saves doesn't want it stored. */
    cancel: () => void (busy.value && revoke()),
    /** Another page is open now. What is being saved goes on, but takes nobody back. */
    abandon: () => void (isAbandoned = busy.value),
    reset,
    value: (path: string) => valueAt(values.value, path),
    set: (path: string, value: unknown) =>
      setAt(values.value, path, value === '' || value === null ? undefined : value),
    /** What is wrong with a field, once somebody has left it filled in or wanted to save. */
    complaint(path: string): string | undefined {
      const isTold = tried.value || (left.has(path) && !isBlank(valueAt(values.value, path)))
      return refusal(path) ?? (isTold ? faults.value.find(({ name }) => name === path)?.message : undefined)
    },
    leave: (path: string) => void left.add(path),
    /** A choice has been made, or a text left. */
    settled() {
      if (given.saveOnChange?.()) void nextTick(() => void (changed.value && submit()))
    },
    field: (path: string): AnyField => fieldAt(whole(), inSchema(path)),
    join(who: symbol, field: Joined) {
      joined.set(who, field)
      for (const document of [stored.value, began.value]) fill(document, field.path, field.initial)
      fill(values.value, field.path, field.initial, true)
    },
    part: (who: symbol) => void joined.delete(who),
    /** The element around the inputs makes itself known. */
    frameIs: (element: Frame) => void (frame.value = element),
    result,
    changes,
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
