import type { ParcelOwner } from '../../core/data/cadastreLabels.ts'
import { asList, type OneOrMany } from '../../core/data/registry.ts'
import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { answer, service } from '../../platform/server.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import type { ParcelOverlap } from '../../eagri/data/schemas/landBlocks.ts'
import { type Field, Fields } from '../data/fields.ts'
import { type AgriEnvironment, type Environment, landAnswers, type Pest } from '../data/landAnswers.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import { sampleLandRegister } from './sampleLandRegister.ts'

/** Registers that know more of a piece of land than the farmers' portal gives with its blocks. */
export interface LandRegister {
  /** What the farm has bound itself to there, as it held on the day. */
  agriEnvironment(block: LandArea, day: Date): Promise<AgriEnvironment[]>
  owners(parcel: ParcelOverlap): Promise<ParcelOwner[]>
  pests(cadastralCode: string): Promise<Pest[]>
}

const theLandRegister = service<LandRegister>('landRegister', {
  title: 'fields.registry.service',
  // the state offers no such service to programs
  real: () => undefined,
  sample: sampleLandRegister,
  lacks: 'fields.registry.off',
})
/** Nothing from nobody: the page says that it isn't connected, beside what the land block tells. */
const ask = async <T>(question: (register: LandRegister) => Promise<T[]>): Promise<T[]> =>
  theLandRegister.source() === 'off' ? [] : question(theLandRegister())

function ownField(id: string): Field {
  const field = Fields.findOne(owned(id))
  if (!field) throw new Failure(404, 'common.notFound')
  return field
}

/** Protection of water, as the block's record has it. */
function protectionOf({ OPVZ, UDAJENS, VYMERA }: LandArea): Environment[] {
  const zones = asList(OPVZ as OneOrMany<{ KATEGORIEOPVZ: string; VYMPREKRYV: string }>)
  const isVulnerable = asList(UDAJENS as OneOrMany<{ KOD: string; HODNOTA: string }>).some(
    ({ KOD, HODNOTA }) => KOD === 'ZOD' && HODNOTA === '1',
  )
  return [
    ...(isVulnerable ? [{ NAZEV: 'Zranitelná oblast dusičnany', VYMPREKRYV: String(VYMERA ?? '') }] : []),
    ...zones.map(({ KATEGORIEOPVZ, VYMPREKRYV }) => ({
      NAZEV: 'Ochranné pásmo vodního zdroje',
      // the second digit tells the inner part of a zone from the outer one
      HODNOTA: `${KATEGORIEOPVZ[0]}. stupeň`,
      VYMPREKRYV,
    })),
  ]
}

answer(landAnswers.environment, id => protectionOf(ownField(id).land_area ?? {}))

answer(landAnswers.agriEnvironment, async (IDDPB, ZKOD, CTVEREC, day) => {
  const named = { 'land_area.IDDPB': IDDPB, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC }
  const block = Fields.findOne(ownedWhere(named), { sort: { valid_from: -1 } })?.land_area
  return block ? ask(register => register.agriEnvironment(block, day)) : []
})

answer(landAnswers.parcels, async id => {
  const { land_area, size } = ownField(id)
  const block = land_area?.IDDPB ? EagriLandAreas.findEagriLandAreaByIDDPB(land_area.IDDPB) : undefined
  const whole = Number(block?.land_area?.VYMERA) || 0
  const share = whole && size ? Math.min(1, size / whole) : 1
  const parcels = block?.kn?.PUDNIBLOK?.PREKRYVPARKN ?? []
  return Promise.all(
    parcels.map(async parcel => ({
      ...parcel,
      VYMPREKRYV: (Number(parcel.VYMPREKRYV) * share).toFixed(2),
      VLASTNICI: await ask(register => register.owners(parcel)),
    })),
  )
})

answer(landAnswers.pests, ({ cadastralCode }) => ask(register => register.pests(cadastralCode)))
