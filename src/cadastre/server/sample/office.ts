/*
 * Plays the cadastral office with answers from the sample register. `prepare` books a report for a
 * request and names its price, `fetch` marks that report as paid and writes its document, and
 * `findParcels` only looks parcels up. The id that `prepare` returns is what `fetch` needs, and
 * `SampleReports` carries the booking between the two calls.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { collection, date, Failure, free, number, record, t, text } from '../../../platform/data.ts'
import { pricePerExtract } from '../../data/tables/prices.ts'
import type { CadastralOffice, Wanted } from '../requests/office.ts'
import { parcelDocument, sheetDocument } from './documents.ts'
import { type SampleParcel, sampleRegister, type SampleSheet } from './register.ts'

/** The office's own books: what was prepared for which request, and since when it is paid for. */
export const SampleReports = collection(
  'SampleCadastralReports',
  record({
    _id: text().optional(),
    request_id: text(),
    wanted: free<Wanted>(),
    price: number(),
    paid: date().optional(),
  }),
  { indexes: ['request_id'] },
)

/**
 * Above the numbers of the farm's ready-made requests, which stay below 48,200,000. Booked reports
 * go up by 17: 48,300,000, then 48,300,017.
 */
const FIRST_REPORT = 48_300_000

function parcelOf(cuzkId: string): SampleParcel {
  const found = sampleRegister().parcels.find(({ plat }) => plat.cuzk_id_2 === cuzkId)
  if (!found) throw new Failure(404, 'cadastre.office.noParcel')
  return found
}
/**
 * Without an id, number and area must both match, because sheets of different areas can have the
 * same number.
 */
function sheetOf(wanted: Wanted & { extract: 'property_sheet' }): SampleSheet {
  const found = sampleRegister().sheets.find(({ id, number, area }) =>
    'cuzkId' in wanted ? id === wanted.cuzkId : number === wanted.number && area.c_katuz === wanted.cadastralAreaCode,
  )
  if (!found) throw new Failure(404, 'cadastre.office.noSheet')
  return found
}

/** Milliseconds that the office thinks, so that people see a request move. What is only looked up comes at once. */
const usual = 800

/** Answers from the sample register. Whoever signs in as "neznamy" is refused, and for "vypadek" the line is broken. */
export const sampleOffice = (pause = usual): CadastralOffice => {
  // The pause comes before the refusals, so a failure takes as long as an answer. Zero skips the
  // wait.
  async function called(username: string | undefined, thinking = pause) {
    if (thinking) await wait(thinking)
    if (username === 'vypadek') throw new Error('The line is broken')
    if (username === 'neznamy') throw new Failure(401, t('cadastre.office.refused', { user: username }))
  }
  return {
    async prepare({ username }, wanted, request_id) {
      await called(username)
      // Looked up before anything is booked, so an unknown parcel or sheet ends in a 404 and
      // leaves no report.
      const cuzkId = wanted.extract === 'plat_detail' ? parcelOf(wanted.cuzkId).plat.cuzk_id_2 : sheetOf(wanted).id
      // A repeated `request_id` gets the report and price it already had, not a second booking.
      const known = SampleReports.findOne({ request_id })
      if (known) return { reportId: known._id, price: known.price, cuzkId }
      const price = pricePerExtract[wanted.extract]
      const _id = String(FIRST_REPORT + SampleReports.find().count() * 17)
      return { reportId: SampleReports.insert({ _id, request_id, wanted, price }), price, cuzkId }
    },
    async fetch({ username }, reportId) {
      await called(username)
      const report = SampleReports.findOne(reportId)
      if (!report) throw new Failure(404, 'cadastre.office.noReport')
      // Only the first fetch sets the day of payment; a later one keeps it, though the document is
      // written anew.
      if (!report.paid) SampleReports.update(reportId, { $set: { paid: new Date() } })
      const { wanted } = report
      if (wanted.extract === 'property_sheet')
        return { VypisZKatastruNemovitosti: sheetDocument(sheetOf(wanted), new Date()) }
      return { InformaceOParcelach: { KATASTRY: [parcelDocument(parcelOf(wanted.cuzkId))] } }
    },
    async findParcels({ username }, asked) {
      await called(username, 0)
      // Without a `part`, all parcels with that stem in the area match; with '2', only that part
      // does.
      const found = sampleRegister().parcels.filter(({ plat, stem, part }) =>
        'cuzkId' in asked
          ? plat.cuzk_id_2 === asked.cuzkId
          : plat.cadastral_area_code === asked.cadastralAreaCode &&
            stem === asked.stem &&
            (!asked.part || part === asked.part),
      )
      return found.map(({ use, stem, part, sheet }) => ({
        Parcela: {
          druhCislovaniPar: use === 'building' ? 1 : 2,
          kmenoveCislo: Number(stem),
          ...(part && { poddeleniCisla: Number(part) }),
          lvId: sheet.id,
        },
      }))
    },
  }
}
