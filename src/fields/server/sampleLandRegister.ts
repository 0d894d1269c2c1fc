import { sampleLand } from '../../cadastre/data/sampleLand.ts'
import { validOn } from '../../core/data/registry.ts'
import type { AgriEnvironment } from '../data/landAnswers.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import type { LandRegister } from './landRegister.ts'

/** Five years of mowing late, for which the farm is paid. */
function meadowCare({ IDDPB, KULTURA, VYMERA }: LandArea): AgriEnvironment[] {
  if (KULTURA !== 'T' || Number(IDDPB) % 2) return []
  const dated = { PLATNOSTOD: '2023-01-01', PLATNOSTDO: '2027-12-31' }
  const VYMPREKRYV = String(VYMERA ?? '')
  return [{ ...dated, KOD: 'TTP-MVL', NAZEV: 'Mezofilní a vlhkomilné louky hnojené', VYMPREKRYV }]
}

/** The same for the same land every time, and in tune with what the sample village's portal says of it. */
export const sampleLandRegister: LandRegister = {
  agriEnvironment: async (block, day) => meadowCare(block).filter(commitment => validOn(commitment, day)),
  owners: async ({ KUKOD: area = '', PARCISLO: stem = '', PARPODLOMENI: part }) =>
    sampleLand().owners({ area, stem, part: part ?? undefined }),
  pests: async cadastralCode =>
    cadastralCode === '643211' ? [{ NAZEV: 'Bázlivec kukuřičný', PLATNOSTOD: '2024-08-12' }] : [],
}
