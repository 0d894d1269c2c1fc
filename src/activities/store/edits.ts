import { copy, only, same } from '../../platform/data.ts'
import type { Activity } from '../data/activities.ts'
import { shareDone } from '../data/dividedPlan.ts'
import { withWholeTime } from '../data/timeOfWork.ts'
import { formCopy, toSave, type WorkingCopy } from './workingCopy.ts'

type Values = Record<string, unknown>

/** What editing of a stored record began with: the record as the server gave it, and what the form made of it. */
export interface Began {
  stored: Partial<Activity>
  form: WorkingCopy
}
export const began = (stored: object): Began => ({
  stored: copy(stored),
  form: formCopy(copy(stored)),
})

/** Inputs leave null, an empty text, list or record where nothing was filled in. */
function filledIn(value: unknown): unknown {
  if (value === null || value === '') return undefined
  if (typeof value !== 'object' || value instanceof Date) return value
  if (Array.isArray(value)) return value.length ? value.map(filledIn) : undefined
  const entries = Object.entries(value).map(([key, inner]) => [key, filledIn(inner)] as const)
  const filled = entries.filter(([, inner]) => inner !== undefined)
  return filled.length ? Object.fromEntries(filled) : undefined
}

export const isEdited = (from: Began, activity: WorkingCopy): boolean =>
  Object.keys(editsOf(from, activity).before).length > 0

const changedIn = (first: Values, now: Values): string[] =>
  Object.keys({ ...first, ...now }).filter(key => !same(filledIn(first[key]), filledIn(now[key])))

/** The changed fields, with what stood in them `before`; so the changes of colleagues to others stay. */
export function editsOf({ stored, form }: Began, activity: WorkingCopy) {
  const [first, now] = [toSave(form) as Values, toSave(activity) as Values]
  // of a plan that is done in part the form has shown these amounts, whatever follows from its hectares later on
  const told = [...changedIn(first, now), ...Object.keys(shareDone(stored, now))]
  const changed = withWholeTime([...new Set(told)].filter(field => field !== '_id' && field !== 'length_told'))
  const attributesOf = (values: Values) => (values.custom_attributes ?? {}) as Values
  const attributes = changedIn(attributesOf(first), attributesOf(now))
  const of = (values: Values) => ({
    ...only(values, changed),
    ...(attributes.length && { custom_attributes: only(attributesOf(values), attributes) }),
  })
  const hours = changed.includes('from_date') && only(now, ['length_told'])
  return { _id: stored._id, ...of(now), ...hours, before: of(stored) }
}

/** With the record as it was opened: should somebody delete it meanwhile, the device still has the whole work. */
export const editsToSend = (from: Began, activity: WorkingCopy) => ({
  ...editsOf(from, activity),
  opened: from.stored,
})

/** The record with what a colleague has made of it; of the farm's own attributes that may be one alone. */
export const withChanges = <R extends object>(record: R, changes: Values): R => {
  const { custom_attributes: attributes } = record as Values
  return {
    ...record,
    ...changes,
    ...(!!changes.custom_attributes && {
      custom_attributes: { ...(attributes as Values), ...(changes.custom_attributes as Values) },
    }),
  }
}

/** What editing began with, as it is once somebody knows what else these fields hold, and that for the form. */
export function withNews({ stored, form }: Began, now: Values): { from: Began; news: Values } {
  const { custom_attributes } = now
  const known = began(withChanges(stored, now))
  const news = {
    ...Object.fromEntries(Object.keys(now).map(field => [field, known.form[field as keyof WorkingCopy]])),
    ...(!!custom_attributes && { custom_attributes }),
  }
  return { from: { stored: known.stored, form: withChanges(form, news) }, news }
}
