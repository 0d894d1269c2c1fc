export const paymentPeriods = { MONTHLY: 'monthly', YEARLY: 'yearly' } as const
export const realEstateTypes = { LAND: 'land', UNIT: 'unit', BUILDING: 'building' } as const
/** The land type of forests, the only one with a forest type. */
export const FOREST = '10'
