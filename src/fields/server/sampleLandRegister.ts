import { sampleLand } from '../../cadastre/data/sampleLand.ts'
import { validOn } from '../../core/data/registry.ts'
import type { AgriEnvironment, ParcelUnderField } from '../data/landAnswers.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import type { LandRegister } from './landRegister.ts'

const isGrass = ({ KULTURA }: LandArea) => KULTURA === 'T'
const whole = ({ VYMERA }: LandArea) => String(VYMERA ?? '')

/** Five years of mowing late, for which the farm is paid. */
function meadowCare(block: LandArea): AgriEnvironment[] {
  if (!isGrass(block) || Number(block.IDDPB) % 2) return []
  const dated = { PLATNOSTOD: '2023-01-01', PLATNOSTDO: '2027-12-31' }
  return [{ ...dated, KOD: 'TTP-MVL', NAZEV: 'Mezofilní a vlhkomilné louky hnojené', VYMPREKRYV: whole(block) }]
}

/** The same for the same land every time, and in tune with what the sample village's portal says of it. */
export const sampleLandRegister: LandRegister = {
  async environment(block) {
    const water = (block.OPVZ ?? []) as { KATEGORIEOPVZ: string; VYMPREKRYV: string }[]
    const vulnerable = ((block.UDAJENS ?? []) as { KOD: string; HODNOTA: string }[]).some(
      ({ KOD, HODNOTA }) => KOD === 'ZOD' && HODNOTA === '1',
    )
    return [
      ...(vulnerable ? [{ NAZEV: 'Zranitelná oblast dusičnany', VYMPREKRYV: whole(block) }] : []),
      ...water.map(({ KATEGORIEOPVZ, VYMPREKRYV }) => ({
        NAZEV: 'Ochranné pásmo vodního zdroje',
        HODNOTA: `${KATEGORIEOPVZ}. stupeň`,
        VYMPREKRYV,
      })),
    ]
  },
  agriEnvironment: async (block, day) => meadowCare(block).filter(commitment => validOn(commitment, day)),
  owners: async (parcels, share) =>
    parcels.map((parcel): ParcelUnderField => {
      const { KUKOD: area = '', PARCISLO: stem = '', PARPODLOMENI: part, VYMPREKRYV: hectares } = parcel
      const VLASTNICI = sampleLand().owners({ area, stem, part: part ?? undefined })
      return { ...parcel, VYMPREKRYV: (Number(hectares) * share).toFixed(2), VLASTNICI }
    }),
  pests: async cadastralCode =>
    cadastralCode === '643211' ? [{ NAZEV: 'Bázlivec kukuřičný', PLATNOSTOD: '2024-08-12' }] : [],
}
