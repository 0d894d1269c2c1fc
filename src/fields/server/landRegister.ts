import { Failure, owned, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import type { ParcelOverlap } from '../../eagri/data/schemas/landBlocks.ts'
import { type Field, Fields } from '../data/fields.ts'
import {
  type AgriEnvironment,
  type Environment,
  landAnswers,
  type ParcelUnderField,
  type Pest,
} from '../data/landAnswers.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import { sampleLandRegister } from './sampleLandRegister.ts'

/** Public registers that know more of a piece of land than the farmers' portal gives with its blocks. */
export interface LandRegister {
  /** Protection of nature and water on the block. */
  environment(block: LandArea): Promise<Environment[]>
  /** What the farm has bound itself to there, as it held on the day. */
  agriEnvironment(block: LandArea, day: Date): Promise<AgriEnvironment[]>
  /** Whose the parcels are; `share` says how much of the block belongs to the field. */
  owners(parcels: readonly ParcelOverlap[], share: number): Promise<ParcelUnderField[]>
  pests(cadastralCode: string): Promise<Pest[]>
}

let register = sampleLandRegister
/** A real connection takes the place of the sample. */
export const useLandRegister = (connection: LandRegister): void => void (register = connection)

function ownField(id: string): Field {
  const field = Fields.findOne(owned(id))
  if (!field) throw new Failure(404, 'common.notFound')
  return field
}

answer(landAnswers.environment, async id => {
  const { land_area } = ownField(id)
  return land_area?.IDDPB ? register.environment(land_area) : []
})

answer(landAnswers.agriEnvironment, async (IDDPB, ZKOD, CTVEREC, day) => {
  const named = { 'land_area.IDDPB': IDDPB, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC }
  const block = Fields.findOne(ownedWhere(named), { sort: { valid_from: -1 } })?.land_area
  return block ? register.agriEnvironment(block, day) : []
})

answer(landAnswers.parcels, async id => {
  const { land_area, size } = ownField(id)
  const block = land_area?.IDDPB ? EagriLandAreas.findEagriLandAreaByIDDPB(land_area.IDDPB) : undefined
  const whole = Number(block?.land_area?.VYMERA) || 0
  const share = whole && size ? Math.min(1, size / whole) : 1
  return register.owners(block?.kn?.PUDNIBLOK?.PREKRYVPARKN ?? [], share)
})

answer(landAnswers.pests, ({ cadastralCode }) => register.pests(cadastralCode))
