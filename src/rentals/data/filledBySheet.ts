import { type CadastralOwner, cuzkData } from '../../cadastre/data/cuzkData.ts'
import type { Extract } from '../../cadastre/data/extracts.ts'
import { same } from '../../platform/data.ts'
import { createRentalLender, createRentalPlat } from './factories.ts'
import { identityOf, isSamePerson } from './samePerson.ts'
import type { Rental, RentalLender } from './rentals.ts'
import { readShare } from './sums.ts'

/** A stored property sheet, and the owner on it whose land is leased. */
export interface SheetSelection {
  propertySheet: Extract
  owner: CadastralOwner
  /** Overwrites what is filled in. */
  fillAll: boolean
}

type Filled = Pick<Rental, 'lenders' | 'plats'>
const isBlank = (value: unknown) => value === undefined || value === null || value === ''

/** The lease with whoever stands on the sheet as its owner, and with all of his parcels there. */
export function filledBySheet<R extends Partial<Filled>>(rental: R, selection: SheetSelection): R & Filled {
  const lenders = lendersOf(rental, selection)
  return { ...rental, lenders, plats: platsOf(rental, selection, shareOfLenders(lenders, selection)) }
}

/** Writes what the sheet says: everything, or only what is missing. */
const filler =
  (fillAll: boolean) =>
  <T extends object>(target: T, values: { [K in keyof T]?: unknown }): T => {
    const wanted = Object.entries(values).filter(([key]) => fillAll || isBlank(target[key as keyof T]))
    return { ...target, ...Object.fromEntries(wanted) }
  }

/** Whom an entry on the sheet names: spouses are two. */
function peopleOf(owner: CadastralOwner): Partial<RentalLender>[] {
  const company_id = cuzkData.getCompanyId(owner)
  if (company_id) return [{ type: 'PO', company_name: cuzkData.getCompanyName(owner), company: { company_id } }]
  const person = (name: string, personal_id: string) => ({ type: 'FO', name, personal_id }) as const
  if (owner.bsm2_jmeno?.length)
    return [
      person(cuzkData.getBsm1FullName(owner), cuzkData.getPersonalIdString(owner, 0)),
      person(cuzkData.getBsm2FullName(owner), cuzkData.getPersonalIdString(owner, 1)),
    ]
  return [person(cuzkData.getName(owner), cuzkData.getPersonalIdString(owner))]
}

const isSame = (one: Partial<RentalLender>, other: Partial<RentalLender>) =>
  isSamePerson(identityOf(one), identityOf(other))

/** Whether an entry on the sheet was picked before, only typed, or is no lender yet. */
function stateOf(lenders: readonly RentalLender[], owner: CadastralOwner): 'picked' | 'typed' | 'new' {
  const known = peopleOf(owner).map(person => lenders.find(lender => isSame(lender, person)))
  if (known.includes(undefined)) return 'new'
  return known.every(lender => lender!.personal_id || lender!.company?.company_id) ? 'picked' : 'typed'
}

const isNamed = ({ name, company_name, personal_id, company }: Partial<RentalLender>) =>
  [name, company_name, personal_id, company?.company_id].some(value => !isBlank(value))

/** Whoever is a lender already is completed; another owner of the same land comes beside him. */
function lendersOf({ lenders }: Partial<Filled>, { owner, fillAll }: SheetSelection): RentalLender[] {
  const fill = filler(fillAll)
  const address = {
    street: cuzkData.getStreet(owner),
    number: cuzkData.getHouseNumber(owner),
    city: cuzkData.getCity(owner),
    zip: cuzkData.getZip(owner),
  }
  const all = fillAll ? [] : [...(lenders ?? [])]
  for (const { type, company, ...said } of peopleOf(owner)) {
    const known = all.findIndex(lender => isSame(lender, { ...said, ...(company && { company }) }))
    const place = known < 0 ? all.findIndex(lender => !isNamed(lender)) : known
    const lender = all[place] ?? createRentalLender()
    const filled: RentalLender = {
      ...fill(lender, said),
      type: type!,
      address: fill(lender.address ?? {}, address),
      ...(company && { company: fill(lender.company ?? {}, company) }),
    }
    if (place < 0) all.push(filled)
    else all[place] = filled
  }
  return all
}

/** "1/2" and "1/6" make "2/3", and nobody has more than the whole. */
function together(one: string, other: string): string {
  const [[part = NaN, whole = NaN], [otherPart = NaN, otherWhole = NaN]] = [one, other].map(share =>
    share.split('/').map(Number),
  ) as [number[], number[]]
  const [sum, all] = [part * otherWhole + otherPart * whole, whole * otherWhole]
  if (!(all > 0)) return one || other
  if (sum >= all) return '1/1'
  const divisor = (a: number, b: number): number => (b ? divisor(b, a % b) : a)
  return [sum, all].map(number => number / divisor(sum, all)).join('/')
}

/** How much of the sheet's land the lenders own: others may have been typed before this one was picked. */
function shareOfLenders(lenders: readonly RentalLender[], { propertySheet, owner }: SheetSelection): string {
  const left = [...lenders]
  const isLender = (other: CadastralOwner) => {
    // of father and son whose numbers nobody has typed each is one lender
    const places = peopleOf(other).map(person => left.findIndex(lender => isSame(lender, person)))
    if (places.includes(-1)) return false
    for (const place of places.sort((one, next) => next - one)) left.splice(place, 1)
    return true
  }
  isLender(owner)
  const isPicked = (other: CadastralOwner) => same(peopleOf(other), peopleOf(owner))
  return [...cuzkData.getOwners({ property_sheet_data: propertySheet }).values()]
    .filter(other => !isPicked(other) && isLender(other))
    .reduce((share, { podil }) => (podil ? together(share, podil) : share), owner.podil ?? '')
}

function platsOf(
  { plats = [], lenders = [] }: Partial<Filled>,
  { propertySheet, owner, fillAll }: SheetSelection,
  share: string,
): Rental['plats'] {
  const fill = filler(fillAll)
  const state = stateOf(lenders, owner)
  const sheet = { property_sheet_data: propertySheet }
  const area = cuzkData.getCadastralAreaCode(sheet)
  const parcels = [...cuzkData.getPlats(sheet).values()]
  // a new lease begins with one empty parcel
  const isPlaceholder = plats.length === 1 && Object.values(plats[0]!).every(value => isBlank(value) || value === false)
  const all = isPlaceholder && parcels.length ? [] : [...plats]
  for (const parcel of parcels) {
    const code = cuzkData.getPlatCode(parcel)
    const place = all.findIndex(plat => plat.cadastral_community_code === area && plat.plat_code === code)
    const filled = fill(place < 0 ? createRentalPlat() : all[place]!, {
      cadastral_community: cuzkData.getCadastralAreaName(sheet),
      cadastral_community_code: area,
      plat_code: code,
      land_type: cuzkData.getLandType(parcel),
      part: share,
      overlay_area: Number(cuzkData.getOverlayArea(parcel)) || null,
    })
    // land of several owners is leased as far as they have all been added
    const before = place < 0 || fillAll ? undefined : all[place]!.part
    if (before && state === 'new') filled.part = together(before, owner.podil ?? '')
    if (before && state === 'typed' && readShare(share) > readShare(before)) filled.part = share
    if (place < 0) all.push(filled)
    else all[place] = filled
  }
  return all
}
