import type { LifeOfArea } from '../../platform/testing.ts'
import { refreshRegisters } from './codeLists/files.ts'

/** Crops, fertilisers and products to choose from. */
export const life: LifeOfArea = { begin: refreshRegisters }
