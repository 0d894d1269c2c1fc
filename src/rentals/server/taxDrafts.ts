/*
 * Answers opening, keeping and dropping the draft of a tax return, of which a farm has one for a
 * tax period. Opening writes nothing: where no draft is stored, it answers one begun from other
 * years. The first keep then stores that beginning together with what was typed.
 */
import { ownedWhere } from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { RealEstates } from '../data/realEstates.ts'
import {
  changed,
  type OpenedDraft,
  stillHolding,
  TaxDrafts,
  TaxDraftsApi,
  type TaxPlace,
  type Typed,
} from '../data/taxDrafts.ts'
import { taxArea } from './taxAreas.ts'

const draftOf = (taxPeriod: number) => TaxDrafts.findOne(ownedWhere({ taxPeriod }))

/** A return begins with whoever filed the last one, and with what still holds of the year before. */
function begun(taxPeriod: number): Typed & Pick<OpenedDraft, 'takenFrom'> {
  // Sorted from the newest, so all[0] may be later than the year asked for. With drafts of 2026
  // and 2024, the return of 2025 takes its head from 2026 but its rows from 2024.
  const all = TaxDrafts.find(ownedWhere(), { sort: { taxPeriod: -1 } }).fetch()
  const before = all.find(draft => draft.taxPeriod < taxPeriod)
  const holding = stillHolding(before ?? { parcels: {}, buildings: {}, areas: {} }, taxPeriod)
  const isAny = Object.values(holding).some(rows => Object.keys(rows).length)
  return { head: all[0]?.head ?? {}, ...holding, ...(isAny && { takenFrom: before?.taxPeriod }) }
}

function places(year: number): TaxPlace[] {
  const found = new Map<string, TaxPlace>()
  for (const { cadastral_community_code: code, cadastral_community: name } of RealEstates.find(ownedWhere()).fetch()) {
    const { n_katuz, c_ufo } = taxArea(code, year, name)
    // A later estate replaces an entry whose name is still empty.
    if (!found.get(code)?.n_katuz) found.set(code, { c_katuz: code, n_katuz, c_ufo })
  }
  return [...found.values()]
}

answer(TaxDraftsApi.open, ({ taxPeriod }) => {
  const stored = draftOf(taxPeriod)
  const { head, parcels, buildings, areas, takenFrom }: ReturnType<typeof begun> = stored ?? begun(taxPeriod)
  return { taxPeriod, head, parcels, buildings, areas, takenFrom, isStored: !!stored, places: places(taxPeriod) }
})

/**
 * A key in asRecorded becomes undefined, which tells a field to forget from one that wasn't sent.
 * The row is spread last, so its own values win and _id survives even if it is listed.
 */
const byId = <T extends { _id: string; asRecorded?: string[] | undefined }>(rows: readonly T[]) =>
  Object.fromEntries(
    rows.map(({ asRecorded = [], ...row }) => [
      row._id,
      { ...Object.fromEntries(asRecorded.map(key => [key, undefined])), ...row },
    ]),
  )

answer(TaxDraftsApi.keep, ({ taxPeriod, head, parcels, buildings, areas }) =>
  transact(() => {
    // Read inside the transaction, so that the merge starts from what the last keep left.
    const stored = draftOf(taxPeriod)
    const changes = { head, parcels: byId(parcels), buildings: byId(buildings), areas: byId(areas) }
    const next = changed(stored ?? begun(taxPeriod), changes)
    if (stored) TaxDrafts.update(stored._id, { $set: { ...next } })
    else TaxDrafts.insert({ taxPeriod, ...next })
  }),
)

answer(TaxDraftsApi.drop, ({ taxPeriod }) => void TaxDrafts.remove(ownedWhere({ taxPeriod })))

publish(TaxDraftsApi.PUB.YEAR, taxPeriod => TaxDrafts.find({ taxPeriod }))
