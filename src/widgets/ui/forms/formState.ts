import { inject, type InjectionKey, onBeforeUnmount, shallowRef, watch } from 'vue'
import { type BegunForm, holdsSecret, mendedSeed, useBegun } from '../../../platform/browser.ts'
import { type AnyField, type Detail, type Doc, same } from '../../../platform/data.ts'
import type { WhoseHolds } from './conflict.ts'
import { type Frame, useFaults } from './faults.ts'
import { fieldsOf, type FormFields, type FormSchema, type Initial, type ShownField } from './formFields.ts'
import { pathsOf, setAt, valueAt, type Values } from './paths.ts'
import { useStoring, type WayToStore } from './storing.ts'
import { feedback } from '../../store/feedback.ts'
import { type TypedValue, useWorkingCopy, type WorkingCopy } from './workingCopy.ts'

export type { Refusing } from './faults.ts'
export type { FormSchema } from './formFields.ts'
export type { Values } from './paths.ts'
export type { Edits } from './workingCopy.ts'

export interface FormGiven<S extends FormSchema> extends WayToStore<S> {
  /** What the form is about; `ActivitiesSchema.pick('type', 'note')` leaves out what it has no fields for. */
  schema: S | (() => S)
  /** The stored document, or what a new one begins with, which has no `_id`. It may change while somebody types. */
  document?: () => object | undefined
  /** What was typed into it earlier and could not be stored: the device has that until the form has stored it. */
  refused?: object | undefined
  /** Paths that belong to the form beside those that have an input; without this all of the schema. */
  fields?: () => readonly string[]
  /** For what is written elsewhere than in the form's own copy, as in a store: whether somebody has edited it. */
  changed?: () => boolean
  /** How that outlives the end of the page. */
  begun?: BegunForm<unknown>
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

function makeState(given: FormGiven<FormSchema>) {
  const whole = () => (typeof given.schema === 'function' ? given.schema() : given.schema)
  const fields = fieldsOf(whole, () => given.fields?.() ?? pathsOf(whole()))
  const typed = useWorkingCopy(() => given.document?.(), fields)
  Object.assign(typed.values.value, given.refused)
  const wrong = useFaults(fields, typed)
  const storing = useStoring(given, fields, typed, wrong)

  /** Back to what is stored; a new document begins again. */
  function reset(): void {
    typed.reset()
    wrong.reset()
    storing.reset()
  }
  watch(
    () => given.document?.(),
    () => {
      if (!typed.follow()) reset()
    },
  )

  const isClosed = shallowRef(false)
  const isOnDevice = useBegun(
    given.begun ?? {
      ...begunOf(given, fields, typed, () => isClosed.value),
      isSaving: () => storing.busy.value,
    },
  )

  return {
    /** The working copy, which may be edited at will. */
    get values(): Values {
      return typed.values.value
    },
    value: (path: string) => valueAt(typed.values.value, path),
    set: (path: string, value: unknown) =>
      setAt(typed.values.value, path, value === '' || value === null ? undefined : value),
    get changed(): boolean {
      return typed.changed.value || !!given.changed?.()
    },
    get isNew(): boolean {
      return typed.isNew()
    },
    result: typed.result,
    changes: typed.changes,
    reset,
    /** Whether the device gives back what was typed, though the window is closed. */
    isKept: () => (!!given.begun || !given.changed?.()) && isOnDevice(),
    /** A dialog that is closed stays a part of its page, and has nothing to go on with. */
    closedIs: (is: boolean) => void (isClosed.value = is),

    /** Everything that the schema complains of, told or not. */
    get faults(): Detail[] {
      return wrong.faults.value
    },
    /** How many faults stand in the way, once somebody has tried to save. */
    get count(): number {
      return wrong.told.value.length
    },
    complaint: wrong.complaint,
    leave: wrong.leave,

    get busy(): boolean {
      return storing.busy.value
    },
    /** What is corrected while it is being stored would be lost when the form closes. */
    get locked(): boolean {
      return storing.busy.value && !given.saveOnChange?.()
    },
    /** The device keeps what was saved, and sends it as soon as there is a signal: nobody has to stay for that. */
    get waits(): boolean {
      return storing.waits()
    },
    /** What no field shows: why saving failed, or that it waits for the connection. */
    get failure(): string {
      return storing.failure.value || wrong.unplaced.value.join(' ') || storing.delayed()
    },
    /** What to ask when others have changed the same meanwhile. */
    get conflict(): WhoseHolds | undefined {
      return storing.question()
    },
    settle: storing.settle,
    edited: storing.edited,
    settled: storing.settled,
    submit: storing.submit,
    cancel: storing.cancel,
    abandon: storing.abandon,
    letWait: storing.letWait,

    field: (path: string): AnyField => fields.fieldAt(path),
    join(who: symbol, field: ShownField) {
      fields.shown.set(who, field)
      typed.show(field)
    },
    part: (who: symbol) => void fields.shown.delete(who),
    /** The element around the inputs makes itself known. */
    frameIs: (element: Frame) => void (wrong.frame.value = element),
  }
}

function begunOf(given: FormGiven<FormSchema>, fields: FormFields, typed: WorkingCopy, isClosed: () => boolean) {
  // a blank form of the same kind would go on with it, though it is stored by then
  const mended = mendedSeed()
  const refused = given.refused && typed.typed()
  return {
    name() {
      if (isClosed() || holdsSecret(fields.schema.value)) return undefined
      const { _id, ...about } = (given.document?.() ?? {}) as { _id?: string }
      // what begins now began at another time then
      return JSON.stringify([fields.own(), mended ?? _id ?? about]).replace(/"\d{4}-\d\d-\d\dT[^"]*"/g, '')
    },
    typed() {
      const now = typed.changed.value && !given.saveOnChange ? typed.typed() : undefined
      return refused && same(now, refused) ? undefined : now
    },
    goOn(left: TypedValue[]) {
      // it was corrected since, and maybe emptied
      if (refused) typed.reset()
      typed.goOn(left)
      feedback('widgets.form.goesOn', 6000)
    },
  }
}
