import { readNumber } from '../../core/data/numbers.ts'
import { readCsv } from '../../definitions/data/csv.ts'
import { LandTypes } from '../../eagri/data/codeLists/index.ts'
import { cadastralArea, cadastralAreas } from '../../cadastre/data/tables/cadastralAreas.ts'
import {
  currentCaller,
  Failure,
  latinise,
  ownedWhere,
  unauthorized,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, fileText, route, transact } from '../../platform/server.ts'
import {
  flat,
  HEADINGS,
  IMPORT,
  ImportConfigurations,
  ImportConfigurationsApi,
  type ImportFault,
  type ImportReport,
  type Mapping,
} from '../data/importing.ts'
import { alive, type Rental, type RentalLender, type RentalPlat, Rentals, RentalsApi } from '../data/rentals.ts'
import { priceSum, shareOf, taxSum } from '../data/sums.ts'
import { areaFrom, priceFrom } from '../data/units.ts'
import { submitRental } from './rentals.ts'

const LARGEST = 20 * 1024 * 1024

const stored = () => ImportConfigurations.findOne({ company_id: currentCaller().user?.companyId ?? null })
answer(ImportConfigurationsApi.getImportConfiguration, stored)
answer(ImportConfigurationsApi.submitImportConfiguration, ({ _id, company_id: _, ...mapping }) =>
  transact(() => {
    const company_id = currentCaller().user?.companyId
    const known = stored()
    if (known) ImportConfigurations.remove(known._id)
    return ImportConfigurations.findOne(ImportConfigurations.insert({ ...mapping, company_id }))!
  }),
)

/** The texts of the files that came, by the names of their parts. */
async function sentFiles(request: Parameters<Parameters<typeof route>[3]>[0]): Promise<Record<string, string>> {
  if (!userIsInRoleOrIsCompanyAdmin('real_estate.edit')) throw unauthorized()
  const files: Record<string, string> = {}
  for await (const part of request.parts({ limits: { fileSize: LARGEST, files: 2, fields: 5 } })) {
    if (part.type !== 'file') continue
    const data = await part.toBuffer().catch(() => {
      throw new Failure(413, 'common.fileTooLarge')
    })
    files[part.fieldname] = fileText(data)
  }
  return files
}

route('POST', IMPORT, 'signedIn', async request => {
  const { contracts, plats } = await sentFiles(request)
  if (!contracts || !plats) throw new Failure(422, 'packages.ui-rentals.components.RentalImport.missingFiles')
  return importRentals(contracts, plats, flat(stored()))
})

// people choose from them which column holds what
route('POST', HEADINGS, 'signedIn', async request => {
  const files = Object.entries(await sentFiles(request))
  return Object.fromEntries(files.map(([name, text]) => [name, readCsv(text)[0]?.cells.filter(Boolean) ?? []]))
})

/** A row of a file, asked by what the farm calls its columns. */
interface Row {
  line: number
  at(column: keyof Mapping): string
}

function rowsOf(text: string, mapping: Mapping): Row[] {
  const [head, ...rows] = readCsv(text)
  const places = new Map(head?.cells.map((heading, i) => [latinise(heading), i]))
  return rows.map(({ line, cells }) => ({
    line,
    at: column => cells[places.get(latinise(mapping[column] ?? '')) ?? -1] ?? '',
  }))
}

/** "1. 9. 2024", "2024-09-01"; undefined for what is no day. */
function dayIn(text: string): Date | undefined {
  const [, day, month, year] = /^(\d{1,2})\.\s*(\d{1,2})\.\s*(\d{4})\b/.exec(text) ?? []
  const [, isoYear, isoMonth, isoDay] = /^(\d{4})-(\d\d)-(\d\d)/.exec(text) ?? []
  const parts = [year ?? isoYear, month ?? isoMonth, day ?? isoDay].map(Number) as [number, number, number]
  const date = new Date(Date.UTC(parts[0], parts[1] - 1, parts[2]))
  // the 31st of April would turn into the 1st of May
  return date.getUTCMonth() === parts[1] - 1 ? date : undefined
}
const isYes = (text: string) => /^(a|ano|y|yes|true|1|x)$/i.test(text.trim())
const said = (text: string) => text.trim() || undefined

/** Reads leases from a farm's two files. What it has already, by its number, stays as people have made it since. */
export function importRentals(contracts: string, plats: string, mapping: Mapping): ImportReport {
  const faults: ImportFault[] = []
  const reading =
    (file: ImportFault['file'], { line, at }: Row) =>
    <T>(column: keyof Mapping, read: (text: string) => T | null | undefined, reason: string): T | undefined => {
      const value = at(column)
      if (!value) return undefined
      const found = read(value)
      if (found === undefined || found === null) faults.push({ file, line, reason, value })
      return found ?? undefined
    }

  /** By the column that ties the two files together. */
  const leases = new Map<string, Partial<Rental> & { lenders: RentalLender[]; plats: RentalPlat[]; line: number }>()
  for (const row of rowsOf(contracts, mapping)) {
    const key = row.at('contract_binding_column') || row.at('contract_number')
    if (!key) {
      faults.push({ file: 'contracts', line: row.line, reason: 'rentals.import.noNumber', value: '' })
      continue
    }
    // further rows of one contract are its further lenders
    const known = leases.get(key)
    if (known) known.lenders.push(lenderOf(row))
    else leases.set(key, { ...leaseOf(row, key, reading('contracts', row)), line: row.line })
  }
  for (const row of rowsOf(plats, mapping)) {
    const key = row.at('plat_binding_column')
    const lease = leases.get(key)
    if (lease) lease.plats.push(platOf(row, mapping, reading('plats', row)))
    else faults.push({ file: 'plats', line: row.line, reason: 'rentals.import.noContract', value: key })
  }

  const report: ImportReport = { created: 0, plats: 0, faults }
  transact(() => {
    const known = new Set(Rentals.distinct('contract_number', ownedWhere({ ...alive })))
    for (const { line, ...lease } of leases.values()) {
      if (known.has(lease.contract_number)) {
        faults.push({ file: 'contracts', line, reason: 'rentals.import.known', value: lease.contract_number! })
        continue
      }
      const total = lease.total_price || priceSum(lease) + taxSum(lease)
      const payments = lease.payments?.map(term => ({ ...term, payment_price: perPeriod(total, term.payment_period) }))
      const whole = {
        ...lease,
        total_price: total,
        calculate_total_price: !lease.total_price,
        payments: payments ?? [],
      }
      const faulty = RentalsApi.submitRental.args[0]!.faults(whole)[0]
      if (faulty) {
        faults.push({ file: 'contracts', line, reason: faulty.message, value: lease.contract_number! })
        continue
      }
      submitRental(whole)
      report.created++
      report.plats += lease.plats.length
    }
  })
  faults.sort((one, other) => (one.file === other.file ? one.line - other.line : one.file < other.file ? -1 : 1))
  return report
}

const perPeriod = (total: number, period: string | null | undefined) =>
  Math.round((period === 'monthly' ? total / 12 : total) * 100) / 100

type Read = <T>(column: keyof Mapping, read: (text: string) => T | null | undefined, reason: string) => T | undefined

function leaseOf(row: Row, key: string, read: Read) {
  const date = (column: keyof Mapping) => read(column, dayIn, 'rentals.import.noDate')
  const account = row.at('bank_account_number').replace(/\s/g, '')
  const bank = row.at('bank_number').trim()
  const payment_date = date('payment_date')
  const isMonthly = /mesic|month/.test(latinise(row.at('payment_period')))
  return {
    ...{ contract_number: row.at('contract_number') || key, unit: 'ha' as const },
    ...{ valid_from: date('valid_from') ?? null, valid_to: date('valid_to') ?? null },
    ...{
      signature_date: date('signature_date') ?? null,
      notice_period_start_date: date('notice_period_start_date') ?? null,
    },
    notice_period_end_date: date('notice_period_end_date') ?? null,
    total_price: read('total_price', readNumber, 'rentals.import.noPrice') ?? 0,
    bank_account_number:
      account && bank && !account.includes('/') ? `${account}/${bank.padStart(4, '0')}` : account || null,
    ...{ variable_symbol: said(row.at('variable_symbol')) ?? null, note: said(row.at('note')) ?? null },
    other_agreements: said(row.at('other_agreements')) ?? null,
    payments: payment_date
      ? [{ payment_date, payment_period: isMonthly ? ('monthly' as const) : ('yearly' as const), payment_price: 0 }]
      : [],
    ...{ lenders: [lenderOf(row)], plats: [] as RentalPlat[] },
  }
}

function lenderOf({ at }: Row): RentalLender {
  const [company_name, company_id] = [said(at('lender.company_name')), said(at('lender.company.company_id'))]
  const type = latinise(at('lender.type'))
  const isCompany = type ? /^(po|p\b|prav|firm)/.test(type) : !!(company_name ?? company_id)
  const number = [at('lender.address.number'), at('lender.address.orientation_number')].filter(Boolean).join('/')
  return {
    type: isCompany ? 'PO' : 'FO',
    name: said([at('lender.name'), at('lender.surname')].filter(Boolean).join(' ')),
    ...{ personal_id: said(at('lender.personal_id')), company_name },
    company: {
      ...{ company_id, company_vat: said(at('lender.company.company_vat')) },
      registered_by: said(at('lender.company.registered_by')),
      registered_section: said(at('lender.company.registered_section')),
      registered_file: said(at('lender.company.registered_file')),
    },
    address: {
      ...{ street: said(at('lender.address.street')), number: said(number) },
      ...{ city: said(at('lender.address.city')), zip: said(at('lender.address.zip')) },
    },
  }
}

/** Files name an area by its code or by its name. */
const areaIn = (text: string) => {
  const code = /\d{6}/.exec(text)?.[0]
  const area = code
    ? cadastralArea(code)
    : cadastralAreas.find(({ n_katuz }) => latinise(n_katuz) === latinise(text.trim()))
  return area?.c_katuz ?? code
}
const landTypeIn = (text: string) =>
  (LandTypes.getLandTypeById(text.trim()) ?? LandTypes.getLandTypeByName(text.trim()))?.id

function platOf({ at }: Row, mapping: Mapping, read: Read): RentalPlat {
  const unit = mapping['plat.overlay_area_unit'] === 'ha' ? 'ha' : 'm2'
  const size = read('plat.overlay_area', readNumber, 'rentals.import.noArea')
  const overlay_area = size === undefined ? undefined : areaFrom(unit, size)
  const part = said(at('plat.part'))
  const given = read('plat.price', readNumber, 'rentals.import.noPrice')
  // the column may tell what the whole parcel costs
  const isWhole = isYes(mapping['plat.calculate_unit_price'] ?? '')
  const price =
    given === undefined ? undefined : isWhole ? given / ((overlay_area || 1) * shareOf(part)) : priceFrom(unit, given)
  const tax = read('plat.tax', readNumber, 'rentals.import.noPrice')
  return {
    cadastral_community_code: read('plat.cadastral_community_code', areaIn, 'rentals.import.noCadastralArea'),
    plat_code: said(at('plat.plat_code')),
    land_type: read('plat.land_type', landTypeIn, 'rentals.import.noLandType'),
    forest_type: said(at('plat.forest_type')),
    part: part && (part.includes('/') ? part : `${part}/1`),
    ...{ overlay_area, price, tax },
    digitized: isYes(at('plat.digitized')) || (isYes(mapping['plat.include_nonzero_tax'] ?? '') && !!tax),
  }
}
