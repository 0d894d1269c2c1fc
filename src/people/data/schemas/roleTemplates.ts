import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { list, record, text } from '../../../platform/data.ts'

/** Rights under a name, given to people in one step. */
export const RoleTemplatesSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('packages.ui-users.pages.UsersRolePage.name'),
  /** Also of machines that are gone, and others for which no switch shows: only who moves a switch changes anything. */
  roles: list(text().max(100)).max(5000).default([]).label('people.roles.rights'),
})
