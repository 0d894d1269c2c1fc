import { publicSettings } from '../../platform/data.ts'

/** The edition that this deployment runs as. */
export const isInstance = (kind: string): boolean => publicSettings.instance === kind
export const isInstanceCity = (): boolean => isInstance('city')
export const isInstanceAdmin = (): boolean => isInstance('admin')
/** The farm's own edition; its navigation app opens the same dialogs. */
export const isInstanceApp = (): boolean => !isInstanceCity() && !isInstanceAdmin()

/** The edition for farms abroad, without the Czech registries. */
export const isGlobalVersion = (): boolean => isInstance('global')

export const inProductionSettings = (): boolean => publicSettings.environment === 'production'
