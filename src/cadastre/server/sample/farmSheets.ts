/*
 * Gives the sample farmer a history of bought extracts, spread over the last 150 days. The sheets
 * of the invented register are ranked by how many of their parcels lie under the farm's fields, a
 * few are picked for each kind of owner, and each is queued as an approved request and delivered
 * at once with a document dated to match. The order of the picked sheets matters, since the index
 * sets the dates, the sold sheet and which sheets also get a parcel's detail.
 */
import { Users } from '../../../accounts/data/users.ts'
import { addDays, startOfDay } from '../../../core/data/dates.ts'
import { oturf } from '../../../core/data/geometry/index.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { currentLand } from '../../../fields/data/validity.ts'
import { ownedWhere, t } from '../../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../../platform/server.ts'
import { boundsOf } from '../../data/mapSquares.ts'
import { PlatUserData } from '../../data/platUserData.ts'
import { SamplePlats } from '../../data/plats.ts'
import { type Delivered, Queue } from '../../data/queue.ts'
import type { QueuedData } from '../../data/schemas/queue.ts'
import { pricePerExtract } from '../../data/tables/prices.ts'
import { QueueState } from '../../data/tables/queueStates.ts'
import { deliver } from '../requests/delivery.ts'
import { queued } from '../requests/orders.ts'
import { overviewDocument, parcelDocument, sheetDocument } from './documents.ts'
import { OUR_ID, ownersOf, type Right } from './owners.ts'
import { sampleRegister, type SampleSheet } from './register.ts'

/** Ids of the parcels whose middle lies in a field of the farm. */
function underFields(): Set<string> {
  const fields = Fields.find(currentLand()).fetch()
  // The bounds only narrow the search; the centre of mass then decides, so a parcel that a field
  // merely grazes is left out. A parcel found under two fields counts once, thanks to the set.
  const parcels = fields.flatMap(({ polygon }) =>
    polygon
      ? SamplePlats.inBounds(boundsOf(polygon)).filter(parcel =>
          oturf.booleanPointInPolygon(oturf.centerOfMass(parcel.polygon), polygon),
        )
      : [],
  )
  return new Set(parcels.map(({ _id }) => _id))
}

/** How many sheets the farm has of each kind of owner. */
const kept = { person: 4, spouses: 3, heirs: 3, firm: 1, ourselves: 1, state: 1 }
/**
 * The order of the tests matters: more than one right means 'state' even with several owners, and
 * several owners mean 'heirs' whatever the first one is. A sheet needs at least one right with one
 * owner.
 */
function kindOf({ rights }: SampleSheet): keyof typeof kept {
  const [{ entitled }] = rights as [Right]
  const { ico, bsm1_jmeno: spouse } = entitled[0]!.subject
  if (rights.length > 1) return 'state'
  if (entitled.length > 1) return 'heirs'
  if (ico) return ico === OUR_ID ? 'ourselves' : 'firm'
  return spouse ? 'spouses' : 'person'
}
/** Longer ones belong to villages. */
const LONG = 40

/** Those with the most land under the fields, and one from the other area whose number is among theirs. */
function sheetsOfFarm(): SampleSheet[] {
  const under = underFields()
  const sheets = sampleRegister()
    .sheets.filter(({ parcels }) => parcels.length < LONG)
    .map(sheet => ({ sheet, count: sheet.parcels.filter(({ plat }) => under.has(plat._id)).length }))
    .sort((one, other) => other.count - one.count)
    .map(({ sheet }) => sheet)
  // `kept` is walked in the order of its keys, so up to four 'person' sheets come first and
  // `SOLD`, which is 3, hits the last of them. Other keys in front, or fewer such sheets, would
  // move the sale to another kind of owner.
  const found = Object.entries(kept).flatMap(([kind, most]) =>
    sheets.filter(sheet => kindOf(sheet) === kind).slice(0, most),
  )
  const namesake = sheets.find(sheet =>
    found.some(({ number, area }) => number === sheet.number && area !== sheet.area),
  )
  return namesake ? [...found, namesake] : found
}

/** This one has been sold since the farm asked about it, which its next check finds out on the first day. */
const SOLD = kept.person - 1
const formerOwners = ownersOf(1)
const watchedFrom = (day: Date) => ({
  check_property_sheet_changes: true,
  property_sheet_period: 'monthly',
  property_sheet_changes_date: startOfDay(day),
})

type Asked = { data: QueuedData; resolver: string; resolver_settings: Record<string, unknown> }

sample('property sheets', ['accounts', 'fields', 'invented parcels'], () => {
  const farmer = samplePerson('farmer')
  asUser(farmer, () => {
    const now = new Date()
    // Day and report number both follow `daysAgo`: 150 gives 48,048,050 and 149 gives 48,049,063,
    // so later requests have higher numbers.
    const bought = (about: Asked, cena: number, daysAgo: number, extract: Delivered) => {
      const created = addDays(now, -daysAgo)
      const _id = Queue.insert({
        ...about,
        data: { ...about.data, cena },
        created,
        state: QueueState.PROCESSING_APPROVED,
        report_id: String(48_200_000 - daysAgo * 1013),
        approved_by_id: farmer,
        approved_by: Users.findOne(farmer)?.profile?.name,
      })
      deliver({ _id }, extract)
      // Comes after `deliver`, so the past day stands whatever the delivery wrote.
      Queue.update(_id, { $set: { last_update: created } })
    }
    sheetsOfFarm().forEach((sheet, i) => {
      const { area, number, parcels } = sheet
      const wanted = { extract: 'property_sheet', cadastralAreaCode: area.c_katuz, number } as const
      const [parcel] = parcels
      const isSold = i === SOLD
      // Sheet 0 is 150 days old and each next one 9 days younger, the document and its request
      // alike. The sold one is written with the former owners, while the register itself keeps its
      // own.
      const written = sheetDocument(isSold ? { ...sheet, rights: formerOwners } : sheet, addDays(now, i * 9 - 150))
      bought(queued(wanted), pricePerExtract.property_sheet, 150 - i * 9, { VypisZKatastruNemovitosti: written })
      if (isSold && parcel) PlatUserData.update(ownedWhere({ plat_id: parcel.plat._id }), { $set: watchedFrom(now) })
      // Sheets 0, 3, 6 and so on also get the detail of their first parcel, dated a day after the
      // sheet.
      if (!parcel || i % 3) return
      const detail = { extract: 'plat_detail', cuzkId: parcel.plat.cuzk_id_2 } as const
      bought(queued(detail), pricePerExtract.plat_detail, 149 - i * 9, {
        InformaceOParcelach: { KATASTRY: [parcelDocument(parcel)] },
      })
    })
    // no screen orders one
    const about = { orv_type: 'ownership_overview', orv_type_id: OUR_ID, nazev: t('cadastre.requests.overview') }
    const overview = { data: about, resolver: about.orv_type, resolver_settings: {} }
    bought(overview, 150, 12, { PrehledVlastnictvi: overviewDocument(OUR_ID, addDays(now, -12)) })
  })
})
