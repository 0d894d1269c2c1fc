import { LandTypes } from '../../eagri/data/codeLists/index.ts'
import { elementsAt, type Extract, getExtractValue, textAt } from './extracts.ts'
import { parcelCode } from './parcelCode.ts'

/** What a farm keeps of a parcel, or one extract held in the same way. */
export interface ParcelData {
  property_sheet_data?: Extract | null | undefined
  plat_detail_data?: Extract | null | undefined
}

type Texts = string[]

/** A person, spouses who own together, or a legal entity. */
export interface CadastralOwner {
  id?: Texts
  jmeno?: Texts
  prijmeni?: Texts
  nazev?: Texts
  ico?: Texts
  /** Birth numbers before and behind the slash, of two spouses both. */
  rc6?: Texts
  rc7?: Texts
  bsm1_jmeno?: Texts
  bsm1_prijmeni?: Texts
  bsm2_jmeno?: Texts
  bsm2_prijmeni?: Texts
  adresa?: Extract[]
  /** "1/2" */
  podil?: string | undefined
}

const HEADER = ['LIST_TEXT', 'TEXTY', 'ZAHLAVI_LV']
const AREA = ['KATASTR', 'KATUZE']
const PARCEL = ['KATASTR', 'PARCELY_KN', 'PARCELA_KN']

const first = (texts: readonly string[] | undefined): string => texts?.[0] ?? ''
const together = (...words: string[]) => words.filter(Boolean).join(' ')

/** The first element of a name and all that it holds of another. */
const inFirst = (element: Extract, name: string, inner: string): Extract[] =>
  elementsAt([name], element)
    .slice(0, 1)
    .flatMap(found => elementsAt([inner], found))

function ofArea(data: ParcelData | null | undefined, attribute: 'nazev' | 'kod'): string {
  return (
    textAt([...AREA, attribute], data?.plat_detail_data) ||
    textAt([...HEADER, 'KATASTR_UZEMI', attribute], data?.property_sheet_data)
  )
}

/** A parcel's id in the whole cadastre; `id` only counts within one extract, and stood for both in early samples. */
export const parcelId = (number: unknown): string => textAt(['tel_id'], number) || textAt(['id'], number)

/** "st. 12/3" from the parts that an extract gives apart. */
export function codeOf(number: unknown): string {
  const [kind, stem, part] = ['druh_cis', 'par_cis', 'podd_cis'].map(name => textAt([name], number)) as [
    string,
    string,
    string,
  ]
  return parcelCode(`${kind} ${stem}${part && `/${part}`}`)
}

/** Sheets leave many elements empty, which say nothing of what another place tells. */
const told = (element: Extract): Extract =>
  Object.fromEntries(Object.entries(element).filter(([, value]) => !Array.isArray(value) || value.some(one => !!one)))

/** Whom a subject names. A sheet may tell the name apart from who it is. */
export function entitledIn(subject: Extract): CadastralOwner[] {
  const found = new Map<string, CadastralOwner>()
  const add = (path: string[]) => {
    for (const element of elementsAt(path, subject)) {
      const owner = told(element) as CadastralOwner
      found.set(first(owner.id), { ...found.get(first(owner.id)), ...owner })
    }
  }
  add(['OPSUB_NAZEV'])
  add(['VLA_IDENT', 'oprav_subjekt'])
  for (const identity of elementsAt(['OPSUB_IDENT'], subject)) {
    const known = found.get(textAt(['id'], identity))
    if (known) Object.assign(known, told(identity))
  }
  return [...found.values()]
}

function addOwners(owners: Map<string, CadastralOwner>, subject: Extract): void {
  const podil = cuzkData.getPartString(subject.PODIL)
  for (const owner of entitledIn(subject)) {
    const key = first(owner.id)
    owners.set(key, { ...owners.get(key), ...owner, podil })
  }
}

/** Reads the cadastral office's extracts. What is missing in them is empty, and never a failure. */
export const cuzkData = {
  getPropertySheetId: (data: ParcelData | null | undefined): string =>
    textAt([...HEADER, 'CISLO_LV'], data?.property_sheet_data),
  /** The same, as the information about a parcel tells it. */
  getSheetOfDetail: (platDetail: unknown): string => textAt([...PARCEL, 'VLASTNICTVI', 'LV', 'cislo_tel'], platDetail),
  /** Numbers repeat in every cadastral area; this doesn't. */
  getCuzkPropertySheetId: (data: ParcelData | null | undefined): string =>
    textAt([...HEADER, 'TEL_ID'], data?.property_sheet_data),
  getCadastralAreaName: (data: ParcelData | null | undefined): string => ofArea(data, 'nazev'),
  getCadastralAreaCode: (data: ParcelData | null | undefined): string => ofArea(data, 'kod'),

  /** By their ids in the cadastre, in the order in which they first stand there. The last share of each counts. */
  getOwners(data: ParcelData | null | undefined): Map<string, CadastralOwner> {
    const owners = new Map<string, CadastralOwner>()
    for (const ownership of elementsAt([...PARCEL, 'VLASTNICTVI'], data?.plat_detail_data))
      for (const subject of inFirst(ownership, 'SUBJEKTY', 'SUBJEKT')) addOwners(owners, subject)

    for (const text of elementsAt(['LIST_TEXT', 'TEXTY'], data?.property_sheet_data))
      for (const relation of inFirst(text, 'VLASTNICI_JINI_OPRAVNENI', 'TYP_VZTAHU'))
        for (const subject of inFirst(relation, 'SUBJEKTY', 'SUBJEKT')) addOwners(owners, subject)
    return owners
  },

  /** The first owner whom any of the given words names; those that are empty say nothing. */
  findOwner(
    data: ParcelData | null | undefined,
    personalId?: string | null,
    ico?: string | null,
    companyName?: string | null,
    firstName?: string | null,
    lastName?: string | null,
  ): CadastralOwner | null {
    const isNamed = (given: readonly string[] | undefined, family: readonly string[] | undefined) =>
      !!firstName && !!lastName && firstName === first(given) && lastName === first(family)
    const owners = [...this.getOwners(data).values()]
    const found = owners.find(
      owner =>
        (!!ico && ico === first(owner.ico)) ||
        (!!personalId && personalId === this.getPersonalIdString(owner)) ||
        (!!companyName && companyName === first(owner.nazev)) ||
        isNamed(owner.jmeno, owner.prijmeni) ||
        isNamed(owner.bsm1_jmeno, owner.bsm1_prijmeni) ||
        isNamed(owner.bsm2_jmeno, owner.bsm2_prijmeni),
    )
    return found ?? null
  },

  /** A share without numbers is the whole; where no share stands there is none. */
  getPartString(share: unknown): string | undefined {
    if (!Array.isArray(share) || !share.length) return undefined
    const [part, whole] = ['citatel', 'jmenovatel'].map(name => textAt([name], (share as unknown[])[0]) || '1')
    return `${part}/${whole}`
  },

  /** Birth numbers of all, or of the person at that place. */
  getPersonalIdString({ rc6 = [], rc7 = [] }: CadastralOwner, index?: number): string {
    const numbers = rc6.map((born, i) => (rc7[i] ? `${born}/${rc7[i]}` : born))
    return index === undefined ? numbers.join(', ') : (numbers[index] ?? '')
  },

  /** A person's name, and those of spouses; companies have theirs in getCompanyName. */
  getFullName(owner: CadastralOwner): string {
    const [one, other] = [this.getBsm1FullName(owner), this.getBsm2FullName(owner)]
    const begin = [together(first(owner.jmeno), first(owner.prijmeni)), one].filter(Boolean).join(', ')
    return other ? `${begin}, ${other}` : begin
  },
  getBsm1FullName: (owner: CadastralOwner): string => together(first(owner.bsm1_jmeno), first(owner.bsm1_prijmeni)),
  getBsm2FullName: (owner: CadastralOwner): string => together(first(owner.bsm2_jmeno), first(owner.bsm2_prijmeni)),
  getCompanyName: (owner: CadastralOwner): string => first(owner.nazev),
  /** Whoever it is. */
  getName(owner: CadastralOwner): string {
    return [this.getFullName(owner), this.getCompanyName(owner)].filter(Boolean).join(', ')
  },
  getCompanyId: (owner: CadastralOwner): string => first(owner.ico),

  getStreet: (owner: CadastralOwner): string => textAt(['adresa', 'nazev_ulice'], owner),
  getHouseNumber(owner: CadastralOwner): string {
    const [house, door] = [textAt(['adresa', 'cislo_domovni'], owner), textAt(['adresa', 'cislo_orientacni'], owner)]
    return door ? `${house}/${door}` : house
  },
  getCity: (owner: CadastralOwner): string => textAt(['adresa', 'obec'], owner),
  getZip: (owner: CadastralOwner): string => textAt(['adresa', 'psc'], owner),

  /** The parcels of a property sheet by their ids in the cadastre. */
  getPlats(data: ParcelData | null | undefined): Map<string, Extract> {
    const parcels = new Map<string, Extract>()
    for (const text of elementsAt(['LIST_TEXT', 'TEXTY'], data?.property_sheet_data))
      for (const parcel of inFirst(text, 'POZEMKY', 'PARCELA')) {
        const id = parcelId(getExtractValue(['PAR_IDENT', 'parcela'], parcel))
        if (id) parcels.set(id, parcel)
      }
    return parcels
  },
  getPlatCode: (parcel: unknown): string => codeOf(getExtractValue(['PAR_IDENT', 'parcela'], parcel)),
  getPlatCodeFromPlatDetail: (platDetail: unknown): string =>
    codeOf(getExtractValue([...PARCEL, 'PARCELNI_CISLO', 'parcela'], platDetail)),
  getLandType: (parcel: unknown): string | null =>
    LandTypes.getLandTypeByName(textAt(['DRUH_POZ'], parcel) || 'orná půda')?.id ?? null,
  /** Square metres. */
  getOverlayArea: (parcel: unknown): string | number => textAt(['VYMERA_PARCELY'], parcel) || 0,
}
