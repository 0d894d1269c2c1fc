/*
 * Answers from the invented register which parcels lie under a piece of land, and who owns a
 * parcel given by area, stem and part. Both lookups leave out buildings. Each builds its list at
 * the first question and keeps it in the module, so a later change in the register would not be
 * seen.
 */
import type { ParcelOwner } from '../../../core/data/cadastreLabels.ts'
import { oturf } from '../../../core/data/geometry/index.ts'
import { type Bounds, boundsOf } from '../../data/mapSquares.ts'
import type { NamedParcel, SampleLand } from '../../data/sampleLand.ts'
import { type SampleParcel, sampleRegister } from './register.ts'

/** Numbers of buildings are their own, and no field lies on them. */
const onLand = () => sampleRegister().parcels.filter(({ use }) => use !== 'building')
const nameOf = ({ plat, stem, part }: SampleParcel): NamedParcel => ({ area: plat.cadastral_area_code, stem, part })
/**
 * A missing part and an empty one give the same key.
 */
const keyOf = ({ area, stem, part }: NamedParcel) => [area, stem, part ?? ''].join('/')

let placed: { parcel: SampleParcel; at: Bounds }[] | undefined
let named: Map<string, SampleParcel> | undefined

/** Since when somebody owns a parcel: the same day every time. */
const since = (id: string) => `${1993 + (Number(id) % 31)}-${String(1 + (Number(id) % 12)).padStart(2, '0')}-14`
const said = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Each spouse by himself. */
function ownersOf({ sheet: { rights, id } }: SampleParcel): ParcelOwner[] {
  // Only the owners under the first right count. Spouses become two entries, each with the
  // couple's whole share, and a subject without any surname is named by `nazev`.
  return (rights[0]?.entitled ?? []).flatMap(({ subject, share = [1, 1] }) => {
    const people = ['', 'bsm1_', 'bsm2_']
      .map(which => ({ JMENO: said(subject[`${which}jmeno`]), PRIJMENI: said(subject[`${which}prijmeni`]) }))
      .filter(({ PRIJMENI }) => PRIJMENI)
    const entitled = people.length ? people : [{ NAZEV: said(subject.nazev) }]
    return entitled.map(OPRAVNENYSUBJEKT => ({
      OPRAVNENYSUBJEKT,
      DATUMVZNIKUVLA: since(id),
      PODIL: share.join('/'),
    }))
  })
}

export const landOfSample: SampleLand = {
  under(land) {
    placed ??= onLand().map(parcel => ({ parcel, at: boundsOf(parcel.plat.polygon) }))
    const { west, south, east, north } = boundsOf(land)
    return placed.flatMap(({ parcel, at }) => {
      // Comparing bounds is cheap and spares most parcels far away the costly intersection.
      if (at.west > east || at.east < west || at.south > north || at.north < south) return []
      const shared = oturf.intersect(parcel.plat.polygon, land)
      // Rounded to two decimals: 12,345 square metres become 1.23 hectares, and less than 50
      // become 0 and are left out.
      const hectares = shared ? Math.round(oturf.area(shared) / 100) / 100 : 0
      return hectares ? [{ ...nameOf(parcel), hectares }] : []
    })
  },
  owners(parcel) {
    named ??= new Map(onLand().map(one => [keyOf(nameOf(one)), one]))
    const found = named.get(keyOf(parcel))
    return found ? ownersOf(found) : []
  },
}
