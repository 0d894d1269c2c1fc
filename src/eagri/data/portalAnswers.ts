import { as, method, record, text } from '../../platform/data.ts'
import { SEE_FIELDS } from '../../fields/data/permissions.ts'

/** One result of a soil test; its factor, rating and soil type are codes of the registry. */
export interface SoilResult {
  FAKTOR: string
  HODNOTA: string
  MJ?: string
  HODNOCENI?: string
}
export interface SoilPoint {
  geometry: { lat: number; lng: number }
  DRUHPUDY?: string
  MERENI?: { DATUM: string; KULTURA?: string; VYSLEDKY?: { MERENI: SoilResult[] } }[]
}
export interface SoilTests {
  item: { ZAVAZEK: { PUDNIBLOK: { IDDPB?: string; AZPBOD: SoilPoint[] }[] } }
}

const reading = { may: SEE_FIELDS, on: 'server' } as const

/** What the registries say of a farm's land beside its blocks. */
export const registryAnswers = {
  soilTests: method('Orvana_Eagri_GetAzzpPoints', { args: [], ...reading, gives: as<SoilTests>() }),
  harmfulOrganisms: method('Orvana_Eagri_HasHarmfulOrganismsByCadastralCode', {
    args: [record({ cadastralCode: text().max(20) })],
    ...reading,
    gives: as<boolean>(),
  }),
}
