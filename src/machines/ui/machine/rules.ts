import { t } from '../../../platform/data.ts'

/** What the machine burns with an implement; that holds before the norm of the work. */
export interface ImplementNorm {
  implement_id: string | null
  consumption: number | null
}

/** For amounts: nothing costs or burns less than nothing. */
export const notNegative = (value: number | null): true | string =>
  value === null || value >= 0 || t('machines.page.notNegative')
