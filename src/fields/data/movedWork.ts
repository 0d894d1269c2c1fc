import { as, method, text } from '../../platform/data.ts'
import { Refusals } from './refusals.ts'

/**
 * Work that was written to a field which the ministry doesn't know belongs to the registered field on the same soil
 * block. Answers with the key of what to tell the user.
 */
export const moveActivitiesToBiggestEagri = method('Orvana_Migrate_MoveActivitiesToBiggestEagri', {
  args: [text()],
  may: 'fields.edit',
  refused: Refusals.edit,
  on: 'server',
  gives: as<string>(),
})
