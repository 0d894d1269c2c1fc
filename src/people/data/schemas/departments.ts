import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { record, text } from '../../../platform/data.ts'

/** A cost centre of the farm, to which machines and work are booked. */
export const DepartmentsSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('packages.ui-departments.components.FormDepartment.name'),
  code: text().max(50).label('packages.ui-departments.components.FormDepartment.code'),
})
