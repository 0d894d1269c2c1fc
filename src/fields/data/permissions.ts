/** Fields are named wherever something is written down about them, so each of these lets their list be read. */
export const SEE_FIELDS = [
  'fields.view',
  'map.view',
  'crops.view',
  'activities.view',
  'evidences.view',
  'machines.view',
  'sensors.view',
  'animals.view',
  'calendar.view',
  'notes.view',
] as const

/** A harvest in a warehouse says where it grew. */
export const PICK_FIELDS = [...SEE_FIELDS, 'stores.view'] as const

export const EDIT_CROPS = ['fields.edit', 'crops.edit'] as const
export const EDIT_ACTIVITIES = ['fields.edit', 'activities.edit', 'activities.owner.edit'] as const
