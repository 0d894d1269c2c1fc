/** Who applied a plant-protection product: the farm itself, an aircraft, or a hired service. */
export const ApplicationTypes = { OWN: 'V', AIR: 'L', SERVICE: 'S' } as const
