import { dayOf } from '../../core/data/dates.ts'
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
import {
  alive,
  lendersText,
  plainNumber,
  type RentalLender,
  type RentalPaymentTerm,
  type RentalPlat,
  Rentals,
  RentalsApi,
} from '../data/rentals.ts'
import { sharedOut } from '../data/instalments.ts'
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
  if (!mapping['plat.overlay_area_unit']) throw new Failure(422, 'rentals.import.noUnit')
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

  const leases = new Map<string, Lease>()
  /** By the column that ties the two files together. */
  const bound = new Map<string, Lease>()
  for (const row of rowsOf(contracts, mapping)) {
    const key = row.at('contract_binding_column') || row.at('contract_number')
    if (!key) {
      faults.push({ file: 'contracts', line: row.line, reason: 'rentals.import.noNumber', value: '' })
      continue
    }
    const lease = { ...leaseOf(row, key, reading('contracts', row)), line: row.line }
    const number = plainNumber(lease.contract_number)
    const known = bound.get(plainNumber(key)) ?? leases.get(number)
    if (known) {
      const account = lease.bank_account_number
      if (account && known.bank_account_number && account !== known.bank_account_number)
        faults.push({ file: 'contracts', line: row.line, reason: 'rentals.import.otherAccount', value: account })
      join(known, lease)
    } else leases.set(number, lease)
    bound.set(plainNumber(key), known ?? lease)
  }
  for (const row of rowsOf(plats, mapping)) {
    const key = row.at('plat_binding_column')
    const lease = bound.get(plainNumber(key))
    if (lease) lease.plats.push(platOf(row, mapping, reading('plats', row)))
    else faults.push({ file: 'plats', line: row.line, reason: 'rentals.import.noContract', value: key })
  }

  const report: ImportReport = { created: 0, plats: 0, faults, noDue: [], noEnd: [] }
  transact(() => {
    const known = new Set(
      Rentals.distinct('contract_number', ownedWhere({ ...alive })).map(number => plainNumber(number as string | null)),
    )
    for (const { line, ...lease } of leases.values()) {
      const about = { file: 'contracts' as const, line, value: lease.contract_number }
      if (known.has(plainNumber(lease.contract_number))) {
        faults.push({ ...about, reason: 'rentals.import.known' })
        continue
      }
      const total = lease.total_price || priceSum(lease) + taxSum(lease)
      const whole = {
        ...lease,
        total_price: total,
        calculate_total_price: !lease.total_price,
        payments: sharedOut(lease.payments, total),
      }
      const faulty = RentalsApi.submitRental.args[0]!.faults(whole)[0]
      if (faulty) {
        faults.push({ ...about, reason: faulty.message })
        continue
      }
      submitRental(whole)
      if (!lease.payments.length) report.noDue.push(lease.contract_number)
      if (!lease.valid_to) report.noEnd.push(lease.contract_number)
      report.created++
      report.plats += lease.plats.length
    }
  })
  faults.sort((one, other) => (one.file === other.file ? one.line - other.line : one.file < other.file ? -1 : 1))
  return report
}

type Lease = ReturnType<typeof leaseOf> & { line: number }

/** Further rows of one contract are its further lenders and instalments. */
function join(lease: Lease, row: Lease): void {
  const isNew = (lender: RentalLender) =>
    !lease.lenders.some(known => lendersText({ lenders: [known] }) === lendersText({ lenders: [lender] }))
  lease.lenders.push(...row.lenders.filter(isNew))
  const days = lease.payments.map(({ payment_date }) => dayOf(payment_date))
  lease.payments.push(...row.payments.filter(({ payment_date }) => !days.includes(dayOf(payment_date))))
}

/** The instalments from a day on: "pololetně" are two a year. */
function termsFrom(payment_date: Date, period: string): RentalPaymentTerm[] {
  const words = latinise(period)
  if (/mesic|month/.test(words)) return [{ payment_date, payment_period: 'monthly', payment_price: 0 }]
  const times = /polol|half/.test(words) ? 2 : /ctvrt|kvart|quarter/.test(words) ? 4 : 1
  const [year, month, day] = dayOf(payment_date).split('-').map(Number) as [number, number, number]
  return Array.from({ length: times }, (_, i) => {
    const last = new Date(Date.UTC(year, month + (i * 12) / times, 0)).getUTCDate()
    const date = new Date(Date.UTC(year, month - 1 + (i * 12) / times, Math.min(day, last)))
    return { payment_date: date, payment_period: 'yearly', payment_price: 0 }
  })
}

type Read = <T>(column: keyof Mapping, read: (text: string) => T | null | undefined, reason: string) => T | undefined

function leaseOf(row: Row, key: string, read: Read) {
  const date = (column: keyof Mapping) => read(column, dayIn, 'rentals.import.noDate')
  const account = row.at('bank_account_number').replace(/\s/g, '')
  const bank = row.at('bank_number').trim()
  const payment_date = date('payment_date')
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
    payments: payment_date ? termsFrom(payment_date, row.at('payment_period')) : [],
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
