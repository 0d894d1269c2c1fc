import { cadastralArea } from '../../cadastre/data/tables/cadastralAreas.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { RealEstates } from '../data/realEstates.ts'
import { TaxDrafts, TaxDraftsApi, type TaxPlace, type Typed } from '../data/taxDrafts.ts'

const draftOf = (taxPeriod: number) => TaxDrafts.findOne(ownedWhere({ taxPeriod }))

/** A return begins with whoever filed the last one; what was typed over its parcels held for that year. */
function begun(): Typed {
  const last = TaxDrafts.findOne(ownedWhere(), { sort: { taxPeriod: -1 } })
  return { head: last?.head ?? {}, parcels: {}, buildings: {}, areas: {} }
}

function places(): TaxPlace[] {
  const found = new Map<string, TaxPlace>()
  for (const { cadastral_community_code: code, cadastral_community: name } of RealEstates.find(ownedWhere()).fetch()) {
    const { n_katuz = name ?? '', c_ufo } = cadastralArea(code) ?? {}
    if (!found.get(code)?.n_katuz) found.set(code, { c_katuz: code, n_katuz, c_ufo })
  }
  return [...found.values()]
}

answer(TaxDraftsApi.open, ({ taxPeriod }) => {
  const stored = draftOf(taxPeriod)
  const { head, parcels, buildings, areas } = stored ?? begun()
  return { taxPeriod, head, parcels, buildings, areas, isStored: !!stored, places: places() }
})

/** The rows that are kept, with the new ones; a row that says nothing any more goes. */
function joined<T extends { _id: string }>(kept: Record<string, T>, rows: readonly object[]): Record<string, T> {
  const all = new Map(Object.entries(kept))
  for (const row of rows as readonly T[]) {
    if (Object.keys(row).length > 1) all.set(row._id, row)
    else all.delete(row._id)
  }
  return Object.fromEntries(all)
}

answer(TaxDraftsApi.keep, ({ taxPeriod, head, parcels, buildings, areas }) =>
  transact(() => {
    const stored = draftOf(taxPeriod)
    const kept = stored ?? begun()
    const next = {
      head: { ...kept.head, ...head },
      parcels: joined(kept.parcels, parcels),
      buildings: joined(kept.buildings, buildings),
      areas: joined(kept.areas, areas),
    }
    if (stored) TaxDrafts.update(stored._id, { $set: next })
    else TaxDrafts.insert({ taxPeriod, ...next })
  }),
)

answer(TaxDraftsApi.drop, ({ taxPeriod }) => void TaxDrafts.remove(ownedWhere({ taxPeriod })))
