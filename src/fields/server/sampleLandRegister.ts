import { validOn } from '../../core/data/registry.ts'
import type { AgriEnvironment, OwnedParcel } from '../data/landAnswers.ts'
import type { LandArea } from '../data/schemas/fields.ts'
import type { LandRegister } from './landRegister.ts'

/** Owners of the village's parcels; the state and the village own some, most belong to families. */
const owners: readonly { subject: { NAZEV?: string; JMENO?: string; PRIJMENI?: string }; since: string }[] = [
  { subject: { NAZEV: 'Farma Horní Lhota' }, since: '2012-03-14' },
  { subject: { JMENO: 'Marie', PRIJMENI: 'Dvořáková' }, since: '1998-06-02' },
  { subject: { JMENO: 'Josef', PRIJMENI: 'Kratochvíl' }, since: '2004-11-23' },
  { subject: { NAZEV: 'Obec Horní Lhota' }, since: '1993-01-01' },
  { subject: { JMENO: 'Anna', PRIJMENI: 'Šimková' }, since: '2017-09-08' },
  { subject: { JMENO: 'Václav', PRIJMENI: 'Bartoš' }, since: '2001-05-17' },
  { subject: { NAZEV: 'Státní pozemkový úřad' }, since: '2013-01-01' },
]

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
        ...{ NAZEV: 'Ochranné pásmo vodního zdroje', HODNOTA: `${KATEGORIEOPVZ}. stupeň`, VYMPREKRYV },
      })),
    ]
  },
  agriEnvironment: async (block, day) => meadowCare(block).filter(commitment => validOn(commitment, day)),
  async owners(parcels, share) {
    return parcels.map((parcel): OwnedParcel => {
      const number = Number(parcel.PARCISLO) + Number(parcel.PARPODLOMENI ?? 0)
      const owner = (step: number, PODIL: string) => {
        const { subject, since } = owners[(number + step) % owners.length]!
        return { OPRAVNENYSUBJEKT: subject, DATUMVZNIKUVLA: since, PODIL }
      }
      return {
        ...parcel,
        VYMPREKRYV: (Number(parcel.VYMPREKRYV) * share).toFixed(2),
        VLASTNICI: number % 4 ? [owner(0, '1/1')] : [owner(0, '1/2'), owner(1, '1/2')],
      }
    })
  },
  pests: async cadastralCode =>
    cadastralCode === '643211' ? [{ NAZEV: 'Bázlivec kukuřičný', PLATNOSTOD: '2024-08-12' }] : [],
}
