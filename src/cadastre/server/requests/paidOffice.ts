import { setTimeout as wait } from 'node:timers/promises'
import { collection, date, Failure, record, text } from '../../../platform/data.ts'
import { elementsAt, type Extract, getExtractValue, isElement, textAt } from '../../data/extracts.ts'
import type { FoundParcel } from '../../data/ordersApi.ts'
import type { Delivered } from '../../data/queue.ts'
import { type CadastralOffice, LATER, type OfficeAccount, type Wanted } from './office.ts'
import { askOffice, type Question } from './remoteAccess.ts'
import { attributeOf, readXml } from './xml.ts'

/** Which report was ordered for which request. It is written down before anything else is done with it. */
const OrderedReports = collection(
  'Orvana.Cuzk.OrderedReports',
  record({ _id: text().optional(), report_id: text(), ordered: date() }),
)

/** The form in which extracts are read here. Without it the newest would come, which has other names. */
const form = { format: 'xml', verze: '1.0' }

function orderOf(wanted: Wanted): Question {
  const ask = (operation: string, fields: Record<string, string>): Question => ({
    service: 'sestavy',
    operation,
    fields: { ...fields, ...form },
  })
  if (wanted.extract === 'plat_detail') return ask('generujInfoOParcelach', { parcelaId: wanted.cuzkId })
  if ('cuzkId' in wanted) return ask('generujLV', { lvId: wanted.cuzkId })
  return ask('generujLVZjednodusene', { katastrUzemiKod: wanted.cadastralAreaCode, lvCislo: wanted.number })
}

const reportIn = (answer: Extract): Extract | undefined => elementsAt(['reportList', 'report'], answer)[0]

const [READY, PAID] = ['zpracován', 'zaúčtován']
const FAILED = ['chyba při vytváření', 'chyba při zpracování', 'zrušen']
const MOST_LOOKS = 15

/** A PKN parcel is one of today's cadastre; the same number may stand in its old records too. */
const isCurrent = (parcel: Extract) => textAt(['parcelaType'], parcel) === 'PKN'

function foundParcel(parcel: Extract): FoundParcel {
  const [part, sheet] = [textAt(['poddeleniCisla'], parcel), textAt(['lvId'], parcel)]
  return {
    Parcela: {
      druhCislovaniPar: Number(textAt(['druhCislovaniPar'], parcel)),
      kmenoveCislo: Number(textAt(['kmenoveCislo'], parcel)),
      ...(part && { poddeleniCisla: Number(part) }),
      ...(sheet && { lvId: sheet }),
    },
  }
}

/** The office's paid remote access, with an account that the farm has there. */
export function paidOffice(pause = 2000): CadastralOffice {
  /** A report that nobody has fetched costs nothing, so one whose number was lost with the line is ordered anew. */
  async function order(account: OfficeAccount, wanted: Wanted, _id: string): Promise<string> {
    const known = OrderedReports.findOne(_id)
    if (known) return known.report_id
    const report_id = await askOffice(account, orderOf(wanted), pause).then(
      ({ body }) => textAt(['id'], reportIn(body)),
      (fault: unknown) => {
        if (fault instanceof Failure && fault.error === 404) return ''
        throw fault
      },
    )
    if (!report_id)
      throw new Failure(404, wanted.extract === 'plat_detail' ? 'cadastre.office.noParcel' : 'cadastre.office.noSheet')
    OrderedReports.insert({ _id, report_id, ordered: new Date() })
    return report_id
  }

  /** The price is known once the report has been made. */
  async function priceOf(account: OfficeAccount, idSestavy: string): Promise<number> {
    for (let looks = 0; looks < MOST_LOOKS; looks++) {
      if (looks) await wait(pause)
      const { body } = await askOffice(account, {
        service: 'sestavy',
        operation: 'seznamSestav',
        fields: { idSestavy },
      })
      const report = reportIn(body)
      const [state, price] = [textAt(['stav'], report), textAt(['cena'], report)]
      if (!report || FAILED.includes(state)) throw new Failure(404, 'cadastre.office.notMade')
      if ((state === READY || state === PAID) && price) return Number(price)
    }
    throw new Failure(LATER, 'cadastre.office.stillMaking')
  }

  return {
    async prepare(account, wanted, requestId) {
      const reportId = await order(account, wanted, requestId)
      try {
        const price = await priceOf(account, reportId)
        return { reportId, price, ...('cuzkId' in wanted && { cuzkId: wanted.cuzkId }) }
      } catch (fault) {
        // it will never be made: whoever asks again needs another
        if (fault instanceof Failure && fault.error === 404) OrderedReports.remove({ _id: requestId })
        throw fault
      }
    },

    async fetch(account, reportId) {
      const fields = { idSestavy: reportId }
      const { body, files } = await askOffice(account, { service: 'sestavy', operation: 'vratSestavu', fields })
      const report = reportIn(body)
      if (FAILED.includes(textAt(['stav'], report))) throw new Failure(404, 'cadastre.office.noReport')
      const file = getExtractValue(['souborSestavy'], report)
      if (!file) throw new Failure(LATER, 'cadastre.office.stillMaking')
      return documentIn(fileOf(file, files))
    },

    async findParcels(account, asked) {
      const fields: Record<string, string> =
        'cuzkId' in asked
          ? { parcelaId: asked.cuzkId }
          : {
              katastrUzemiKod: asked.cadastralAreaCode,
              kmenoveCislo: asked.stem,
              ...(asked.part && { poddeleni: asked.part }),
            }
      const { body } = await askOffice(account, { service: 'vyhledat', operation: 'najdiParcelu', fields })
      return elementsAt(['ParcelaList', 'Parcela'], body).filter(isCurrent).map(foundParcel)
    },
  }
}

/** It stands in the answer, or the answer says which of the files beside it is meant. */
function fileOf(file: unknown, files: ReadonlyMap<string, Buffer>): string {
  if (!isElement(file)) return Buffer.from(String(file), 'base64').toString()
  const [include] = elementsAt(['Include'], file)
  const id = include && decodeURIComponent(attributeOf(include, 'href').replace(/^cid:/, ''))
  const found = files.get(id ?? '')
  if (!found) throw new Error('The cadastral office left out the file of its report')
  return found.toString()
}

export function documentIn(xml: string): Delivered {
  const { VypisZKatastruNemovitosti: sheet, InformaceOParcelach: parcels } = readXml(xml)
  const [[whole], [information]] = [elementsIn(sheet), elementsIn(parcels)]
  if (whole) return { VypisZKatastruNemovitosti: whole }
  const KATASTRY = elementsAt(['KATASTRY'], information)
  if (!KATASTRY.length) throw new Error('The cadastral office sent a report of an unknown form')
  return { InformaceOParcelach: { KATASTRY } }
}
const elementsIn = (value: unknown): Extract[] => elementsAt(['_'], { _: value })
