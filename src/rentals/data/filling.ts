import { type CadastralOwner, cuzkData } from '../../cadastre/data/cuzkData.ts'
import type { Extract } from '../../cadastre/data/extracts.ts'
import { createRentalLender, createRentalPlat } from './factories.ts'
import type { Rental, RentalLender } from './rentals.ts'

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
  return { ...rental, lenders: lendersOf(rental, selection), plats: platsOf(rental, selection) }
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

const namesOf = ({ name, company_name, personal_id, company }: Partial<RentalLender>) =>
  [name, company_name, personal_id, company?.company_id].filter(value => !isBlank(value))

/** Whoever is a lender already is completed; another owner of the same land comes beside him. */
function lendersOf({ lenders }: Partial<Filled>, { owner, fillAll }: SheetSelection): RentalLender[] {
  const fill = filler(fillAll)
  const address = {
    ...{ street: cuzkData.getStreet(owner), number: cuzkData.getHouseNumber(owner) },
    ...{ city: cuzkData.getCity(owner), zip: cuzkData.getZip(owner) },
  }
  const all = fillAll ? [] : [...(lenders ?? [])]
  for (const { type, company, ...said } of peopleOf(owner)) {
    const names = namesOf({ ...said, company })
    const known = all.findIndex(lender => namesOf(lender).some(name => names.includes(name)))
    const place = known < 0 ? all.findIndex(lender => !namesOf(lender).length) : known
    const lender = all[place] ?? createRentalLender()
    const filled: RentalLender = {
      ...fill(lender, said),
      ...{ type: type!, address: fill(lender.address ?? {}, address) },
      ...(company && { company: fill(lender.company ?? {}, company) }),
    }
    if (place < 0) all.push(filled)
    else all[place] = filled
  }
  return all
}

function platsOf({ plats = [] }: Partial<Filled>, { propertySheet, owner, fillAll }: SheetSelection): Rental['plats'] {
  const fill = filler(fillAll)
  const sheet = { property_sheet_data: propertySheet }
  const area = cuzkData.getCadastralAreaCode(sheet)
  const parcels = [...cuzkData.getPlats(sheet).values()]
  // a new lease begins with one empty parcel
  const isPlaceholder = plats.length === 1 && Object.values(plats[0]!).every(value => isBlank(value) || value === false)
  const all = isPlaceholder && parcels.length ? [] : [...plats]
  for (const parcel of parcels) {
    const code = cuzkData.getPlatCode(parcel)
    const place = all.findIndex(plat => plat.cadastral_community_code === area && plat.plat_code === code)
    const filled = fill((place < 0 ? createRentalPlat() : all[place]!) as Rental['plats'][number], {
      ...{
        cadastral_community: cuzkData.getCadastralAreaName(sheet),
        cadastral_community_code: area,
        plat_code: code,
        land_type: cuzkData.getLandType(parcel),
      },
      ...{ part: owner.podil ?? '', overlay_area: Number(cuzkData.getOverlayArea(parcel)) || null },
    })
    if (place < 0) all.push(filled)
    else all[place] = filled
  }
  return all
}
