import { addDays, daysBetween } from '../../../core/data/dates.ts'
import { createActivity } from '../../data/createActivity.ts'
import { ApplicationTypes } from '../../data/activities.ts'
import { isAhead } from '../../data/finishing.ts'
import { dayAlone, type ToldTime, toldDaysLater } from '../../data/toldTime.ts'
import { typeQuestions } from '../../data/typesOfWork.ts'
import { usualInputs, type WorkingCopy } from '../../store/workingCopy.ts'

export type Step = 'type' | 'fields' | 'form'

/** What an address says of a new work. */
export interface Beginning {
  type?: string | undefined
  fieldIds: string[]
  groupIds: string[]
  machineId?: string | undefined
  from?: Date | undefined
  to?: Date | undefined
  /** Premise, stall and category: "CZ123/4-71". */
  herd?: string | undefined
  tillage?: number | undefined
}

type Said = Readonly<Record<string, unknown>>

/** "_" stands for what an address leaves out ahead of something else; other pages also write "undefined". */
const given = (value: unknown): string | undefined =>
  typeof value === 'string' && value && value !== '_' && value !== 'undefined' ? value : undefined
const ids = (value: unknown) => given(value)?.split(',').filter(Boolean) ?? []
function time(value: unknown): Date | undefined {
  const text = given(value)
  if (!text) return undefined
  const date = new Date(/^\d+$/.test(text) ? Number(text) : text)
  return date.getTime() ? date : undefined
}

export const beginningOf = ({ params, query }: { params: Said; query: Said }): Beginning => ({
  // whoever goes back and picks another kind of work stays on the same path, where nothing typed is in danger
  type: given(query.type) ?? given(params.activity_type),
  fieldIds: ids(params.land_areas_ids),
  groupIds: ids(query.lagids),
  machineId: given(params.machine_id),
  from: time(query.f) ?? time(params.from_date),
  to: time(query.t) ?? time(params.to_date),
  herd: given(query.fcid),
  tillage: Number(given(query.tilling_type)) || undefined,
})

/** What is asked next of a new work: its kind, its fields if it has any, and then all the rest. */
export function stepOf(view: unknown, type: string | undefined): Step {
  if (view === 'form') return 'form'
  if (view === 'type' || !type) return 'type'
  return typeQuestions.isFieldActivity(type) ? 'fields' : 'form'
}

interface Period {
  from_date?: Date | null | undefined
  to_date?: Date | null | undefined
  told?: ToldTime | undefined
}
/** The same hours on the day that the fields were chosen for: on another one the farm may not have had them. */
export function movedTo(day: Date, { from_date, to_date, told }: Period): Period {
  const begin = from_date ?? new Date()
  const days = daysBetween(begin, day)
  if (!days) return {}
  const times = { from_date: addDays(begin, days), to_date: addDays(to_date ?? begin, days) }
  return { ...times, ...(told && { told: toldDaysLater(told, days) }) }
}

/** A work for a coming day is a plan, due on that day. */
export const plannedAhead = (times: Period): Pick<WorkingCopy, 'done' | 'deadline' | 'from_date' | 'to_date'> =>
  times.from_date && isAhead(times) ? { ...dayAlone(times), done: false, deadline: times.from_date } : {}

/** The record that the form begins with. */
export function newWork({ type, machineId, from, to, herd, tillage }: Beginning): WorkingCopy {
  const made = createActivity({ activity_type: type, machine_id: machineId, from_date: from, to_date: to, done: true })
  return {
    ...made,
    application_type: ApplicationTypes.OWN,
    activity_data: { ...made.activity_data, ...(tillage && { tilling_type: tillage }) },
    inputs: usualInputs(type).map(input =>
      input.livestock && herd ? { ...input, livestock: { ...input.livestock, feeding_category_id: herd } } : input,
    ),
  }
}
