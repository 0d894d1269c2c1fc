import type { ParcelOwner } from '../../core/data/cadastreLabels.ts'
import type { Dated } from '../../core/data/registry.ts'
import type { ParcelOverlap } from '../../eagri/data/schemas/landBlocks.ts'
import { as, date, method, record, text } from '../../platform/data.ts'
import { SEE_FIELDS } from './permissions.ts'

/** What the land lies in, such as a protected area; hectares where only a part of it does. */
export interface Environment {
  NAZEV: string
  HODNOTA?: string
  VYMPREKRYV?: string
}
/** A commitment of the farm to care for the land in some way. */
export interface AgriEnvironment extends Dated {
  KOD: string
  NAZEV: string
  VYMPREKRYV?: string
}
/** A cadastral parcel, as far as it lies under the field. */
export interface ParcelUnderField extends ParcelOverlap {
  KUNAZEV?: string
  VLASTNICI: ParcelOwner[]
}
export interface Pest {
  NAZEV: string
  /** Since when it is reported. */
  PLATNOSTOD?: string
}

const reading = { may: SEE_FIELDS, on: 'server' } as const
const code = () => text().max(40)

/** What public registers say of a field's land, asked when somebody looks at it. */
export const landAnswers = {
  environment: method('Orvana_Eagri_GetEnviro', { args: [text()], ...reading, gives: as<Environment[]>() }),
  /** Id, code and square of the block, and the day. */
  agriEnvironment: method('Orvana_EagriNG_GetAEOs', {
    args: [code(), code(), code(), date()],
    ...reading,
    gives: as<AgriEnvironment[]>(),
  }),
  parcels: method('Orvana_EagriNG_GetKN', { args: [text()], ...reading, gives: as<ParcelUnderField[]>() }),
  pests: method('Orvana_Eagri_GetHarmfulOrganismsByCadastralCode', {
    args: [record({ cadastralCode: code() })],
    ...reading,
    gives: as<Pest[]>(),
  }),
}
