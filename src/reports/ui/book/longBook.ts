import type { ComputedRef, InjectionKey } from 'vue'
import type { BookTime } from '../../data/overview.ts'

/** What the frame of a record book tells the place of its works, wherever that lies on the page. */
export const LONG_BOOK: InjectionKey<{
  /** In place of the works, where there are too many to read. */
  months: ComputedRef<readonly BookTime[] | undefined>
  /** Shows the book of a shorter time. */
  open(time: { from: Date; to: Date }): void
}> = Symbol('long book')
