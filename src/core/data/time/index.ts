export { type DayCondition, QueryConditions } from './queryConditions.ts'
export { seasonsAround } from './seasons.ts'
