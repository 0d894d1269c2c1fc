import type { Field } from '../data/fields.ts'

type Held = Pick<Field, 'archived' | 'valid_to'>

/** What has ended stays as seasons and record books know it, so nothing is offered that would be refused. */
export const mayStillChange = ({ archived, valid_to }: Held, now = new Date()): boolean =>
  !archived && (!valid_to || valid_to >= now)
