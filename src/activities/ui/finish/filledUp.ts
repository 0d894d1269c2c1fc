import { RefuelingApi } from '../../../refueling/data/refueling.ts'

let asked: Promise<string[]> | undefined
/** Machines that stations tell the litres of. The rows of a list ask together. */
export const filledUp = (): Promise<string[]> =>
  (asked ??= RefuelingApi.getFilledUp.call().finally(() => (asked = undefined)))
