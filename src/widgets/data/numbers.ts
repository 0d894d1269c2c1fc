export { readNumber, writeNumber } from '../../core/data/numbers.ts'
