// The code lists of activities. Schemas may import nothing but tables, and take them from there.
export { ActivityType, type ActivityTypeCode } from './tables/activityTypes.ts'
export { inputTypes, type InputType } from './tables/inputTypes.ts'
