import type { Permission } from '../../platform/data.ts'
import type { ReminderEvent } from './reminders.ts'

/** What a reminder says of the record that it is about. */
export interface ReminderMail {
  subject: string
  text: string
}

/** A kind of records that people can be reminded of; its area says here what it takes, and gives the words. */
export interface ReminderContext {
  see: Permission
  change: Permission
  /** The caller's own record of this id, if it is still there. */
  find(id: string): object | undefined
  /** The mail of a template about a record; nothing when there is no longer a reason to write. */
  mail(reminder: Partial<ReminderEvent>, record: object): ReminderMail | undefined
}

const contexts = new Map<string, ReminderContext>()
export const contextOf = (name: string | undefined): ReminderContext | undefined => contexts.get(name ?? '')

export function remindsOf<Found extends object>(
  name: string,
  context: Omit<ReminderContext, 'find' | 'mail'> & {
    find(id: string): Found | undefined
    mail(reminder: Partial<ReminderEvent>, record: Found): ReminderMail | undefined
  },
): void {
  contexts.set(name, context)
}
