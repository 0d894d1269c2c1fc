/** The key fob of the sample farm's driver. */
export const DRIVERS_FOB = 'E0:5A:9F:00:00:01'
