export * from '../../core/data/dates.ts'
