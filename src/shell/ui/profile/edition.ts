import { publicSettings } from '../../../platform/data.ts'

/** The edition without the Czech registries: neither the farmers' portal nor the cadastre. */
export const isGlobalVersion = (): boolean => publicSettings.instance === 'global'
