import { as, list, method, text } from '../../platform/data.ts'
import type { Field } from './fieldRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'

/** What pictures of fields draw. Lists hold the fields without it, and ask for the few that somebody looks at. */
export const getOutlines = method('Orvana_Fields_GetOutlines', {
  args: [list(text()).max(1000)],
  may: SEE_FIELDS,
  refused: Refusals.edit,
  on: 'reader',
  gives: as<Pick<Field, '_id' | 'polygon'>[]>(),
})
