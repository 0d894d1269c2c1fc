const ORVANA_VERSION = '0.1.0'

/** The release number of the program, as people are asked for it when they call for help. */
export const orvanaVersion = (): string => ORVANA_VERSION
