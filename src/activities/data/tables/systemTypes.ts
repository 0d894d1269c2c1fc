import { textTable } from '../../../platform/data.ts'

const TYPE = {
  GENERAL: 'activity_system_type_general',
  FIELD: 'activity_system_type_field',
  LIVESTOCK: 'activity_system_type_livestock',
} as const

const nameOf = textTable('common.activitySystemType.', ['general', 'field', 'livestock'])

/** Which of the built-in sorts of work a farm's own type belongs to. */
export const ActivitySystemTypes = {
  TYPE,
  OPTIONS: () => [
    { label: nameOf('general'), value: TYPE.GENERAL },
    { label: nameOf('field'), value: TYPE.FIELD },
    { label: nameOf('livestock'), value: TYPE.LIVESTOCK },
  ],
}
