import { computed, reactive, ref, shallowRef } from 'vue'
import { copy, type Detail, same, t } from '../../../platform/data.ts'
import { isBlank } from './blank.ts'
import type { FormFields } from './formFields.ts'
import { rowsAbove, valueAt, type Values } from './paths.ts'
import type { WorkingCopy } from './workingCopy.ts'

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

export type Faults = ReturnType<typeof useFaults>

/** What is wrong with what is typed: by the schema, by the inputs' own rules and by the server. */
export function useFaults({ schema, shows }: FormFields, { values, isNew }: WorkingCopy) {
  const frame = shallowRef<Frame>()
  /** Somebody has wanted to save, and is told everything. */
  const tried = ref(false)
  /** Fields that somebody has been in and gone on from. */
  const left = reactive(new Set<string>())
  /** What the server would not take, with the value that it refused. */
  const refused = reactive(new Map<string, { message: string; value: unknown }>())

  /** A blank row says nothing, so it also lacks nothing. */
  const inBlankRow = (path: string) => rowsAbove(path).some(row => isBlank(valueAt(values.value, row)))
  /** Everything that the schema complains of, told or not. */
  const faults = computed<Detail[]>(() =>
    schema.value.faults(values.value, { insert: isNew() }).filter(({ name }) => !inBlankRow(name)),
  )
  /** A refusal holds for the value that was refused, wherever in the form that has been edited since. */
  const refusal = (path: string) => {
    const last = refused.get(path)
    return last && same(last.value, valueAt(values.value, path)) ? last.message : undefined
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
    ...new Set(told.value.flatMap(({ name, message }) => (message && !shows(name) ? [message] : []))),
  ])

  /** What is wrong with a field, once somebody has left it filled in or wanted to save. */
  function complaint(path: string): string | undefined {
    const isTold = tried.value || (left.has(path) && !isBlank(valueAt(values.value, path)))
    return refusal(path) ?? (isTold ? faults.value.find(({ name }) => name === path)?.message : undefined)
  }

  const leave = (path: string) => void left.add(path)

  /** Tells from now on what is wrong, and gives the first reason why the form can't be stored. */
  async function check(): Promise<string | undefined> {
    tried.value = true
    refused.clear()
    await frame.value?.validate()
    if (!told.value.length) return undefined
    return unplaced.value[0] ?? told.value.find(({ message }) => message)?.message ?? t('widgets.form.unfinished')
  }

  /** The server's reasons go to the fields that they name. True if each has found its place. */
  function refuse(reasons: readonly Detail[], sent: Values): boolean {
    const placed = reasons.filter(({ name }) => shows(name))
    for (const { name, message } of placed) refused.set(name, { message, value: copy(valueAt(sent, name)) })
    return reasons.length > 0 && placed.length === reasons.length
  }

  function reset(): void {
    tried.value = false
    left.clear()
    refused.clear()
  }

  return { frame, tried, faults, told, unplaced, complaint, leave, check, refuse, reset }
}
