import { MOST_CHOSEN } from '../../core/data/schemas/defs.ts'
import { anything } from '../../platform/data.ts'

/** Characters in which an id is told, with its quotes. */
const ID = 40

const isIds = (value: unknown) =>
  typeof value === 'string' ||
  (Array.isArray(value) && value.length <= MOST_CHOSEN && value.every(id => typeof id === 'string'))

/** An id or a list of them; an operator record in its place would reach other documents. */
export const idOrIds = () =>
  anything<string | readonly string[]>(MOST_CHOSEN * ID).check(value => isIds(value) || 'common.badArguments')

export const asList = (ids: string | readonly string[] | null | undefined): string[] | undefined =>
  ids === null || ids === undefined ? undefined : typeof ids === 'string' ? [ids] : [...ids]
