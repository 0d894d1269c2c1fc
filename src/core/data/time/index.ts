export { DateTimeHelpers } from './dateTimeHelpers.ts'
export { type DayCondition, QueryConditions } from './queryConditions.ts'
export { Seasons, seasonsAround } from './seasons.ts'
