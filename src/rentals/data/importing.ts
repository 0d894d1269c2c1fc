import { as, collection, type DocumentOf, latinise, method, record, text, textTable } from '../../platform/data.ts'

/** Where the two files of an import go: one row a contract (or a lender of it), and one row a parcel. */
export const IMPORT = '/rentals/import'
/** Answers with the headings of the same files. */
export const HEADINGS = '/rentals/import/headings'

/** What can stand in the files, in the order in which people are asked for it. */
export const contractColumns = [
  'contract_binding_column',
  'contract_number',
  'valid_from',
  'valid_to',
  'signature_date',
  'notice_period_start_date',
  'notice_period_end_date',
  'total_price',
  'payment_date',
  'payment_period',
  'bank_account_number',
  'bank_number',
  'variable_symbol',
  'note',
  'other_agreements',
  'lender.type',
  'lender.name',
  'lender.surname',
  'lender.personal_id',
  'lender.company_name',
  'lender.company.company_id',
  'lender.company.company_vat',
  'lender.company.registered_by',
  'lender.company.registered_section',
  'lender.company.registered_file',
  'lender.address.street',
  'lender.address.number',
  'lender.address.orientation_number',
  'lender.address.city',
  'lender.address.zip',
] as const
export const platColumns = [
  'plat_binding_column',
  'plat.cadastral_community_code',
  'plat.plat_code',
  'plat.land_type',
  'plat.forest_type',
  'plat.part',
  'plat.overlay_area',
  'plat.price',
  'plat.tax',
  'plat.digitized',
] as const
/** How the parcels' numbers are meant: they name no column. */
export const platOptions = ['plat.overlay_area_unit', 'plat.calculate_unit_price', 'plat.include_nonzero_tax'] as const

export type ContractColumn = (typeof contractColumns)[number]
export type PlatColumn = (typeof platColumns)[number]
export type Mapping = Partial<Record<ContractColumn | PlatColumn | (typeof platOptions)[number], string>>

const name = () => text().max(200).optional()
const names = <K extends string>(...keys: K[]) =>
  Object.fromEntries(keys.map(key => [key, name()])) as Record<K, ReturnType<typeof name>>

/** The headings under which a farm's files hold what a lease has. */
export const ImportConfigurationSchema = record({
  _id: text().optional(),
  company_id: text().optional(),
  ...names(
    'contract_number',
    'valid_from',
    'valid_to',
    'notice_period_start_date',
    'notice_period_end_date',
    'signature_date',
    'payment_date',
    'payment_period',
    'bank_account_number',
    'bank_number',
    'variable_symbol',
    'other_agreements',
    'note',
    'total_price',
    'contract_binding_column',
    'plat_binding_column',
  ),
  lender: record({
    ...names('type', 'company_name', 'name', 'surname', 'personal_id'),
    company: record(
      names('company_id', 'company_vat', 'registered_by', 'registered_section', 'registered_file'),
    ).optional(),
    address: record(names('street', 'number', 'orientation_number', 'city', 'zip')).optional(),
  }).optional(),
  plat: record(
    names(
      'cadastral_community_code',
      'plat_code',
      'land_type',
      'forest_type',
      'part',
      'overlay_area',
      'overlay_area_unit',
      'calculate_unit_price',
      'price',
      'tax',
      'include_nonzero_tax',
      'digitized',
    ),
  ).optional(),
})

export const ImportConfigurations = collection('Orvana.RentalsImportConfigurations', ImportConfigurationSchema, {
  indexes: ['company_id'],
})
export type ImportConfiguration = Partial<DocumentOf<typeof ImportConfigurations>>

type Holder = Record<string, unknown> | undefined

/** The mapping by dotted paths, and back. */
export function flat(configuration: ImportConfiguration | undefined): Mapping {
  const paths = [...contractColumns, ...platColumns, ...platOptions]
  const at = (path: string) =>
    path.split('.').reduce<unknown>((holder, step) => (holder as Holder)?.[step], configuration)
  return Object.fromEntries(paths.flatMap(path => (at(path) ? [[path, at(path)]] : [])))
}
export function nested(mapping: Mapping): ImportConfiguration {
  const whole: Record<string, unknown> = {}
  for (const [path, heading] of Object.entries(mapping)) {
    const steps = path.split('.')
    const last = steps.pop()!
    const holder = steps.reduce<Record<string, unknown>>(
      (above, step) => (above[step] ??= {}) as Record<string, unknown>,
      whole,
    )
    holder[last] = heading
  }
  return whole
}

/** What headings of other programs begin with. */
const usual: Partial<Record<keyof Mapping, string>> = {
  contract_binding_column: 'cislo smlouvy|c smlouvy|smlouva|id smlouvy',
  contract_number: 'cislo smlouvy|c smlouvy|smlouva',
  valid_from: 'plati od|platnost od|platna od|zacatek|od',
  valid_to: 'plati do|platnost do|platna do|konec|do',
  signature_date: 'podpis|datum podpisu',
  notice_period_start_date: 'vypovedni lhuta od|vypoved od|zacatek vypovedni',
  notice_period_end_date: 'vypovedni lhuta do|vypoved do|konec vypovedni',
  total_price: 'celkem|castka|pachtovne|rocni najem|rocni pachtovne|najemne|najem',
  payment_date: 'splatnost|datum splatnosti|splatne',
  payment_period: 'jak casto|perioda|obdobi platby|splatky',
  bank_account_number: 'cislo uctu|ucet|bankovni ucet',
  bank_number: 'kod banky|banka',
  variable_symbol: 'variabilni|vs',
  note: 'poznamka',
  other_agreements: 'dalsi ujednani|ujednani',
  'lender.type': 'kdo to je|typ vlastnika|typ osoby|typ',
  'lender.name': 'jmeno',
  'lender.surname': 'prijmeni',
  'lender.personal_id': 'rodne cislo|rc',
  'lender.company_name': 'nazev firmy|firma|nazev',
  'lender.company.company_id': 'ico|ic',
  'lender.company.company_vat': 'dic',
  'lender.address.street': 'ulice',
  'lender.address.number': 'cislo popisne|cp',
  'lender.address.orientation_number': 'cislo orientacni',
  'lender.address.city': 'obec|mesto',
  'lender.address.zip': 'psc',
  plat_binding_column: 'cislo smlouvy|c smlouvy|smlouva|id smlouvy',
  'plat.cadastral_community_code': 'kod ku|kod k u|katastralni uzemi|ku|k u',
  'plat.plat_code': 'parcela|cislo parcely|c parcely|parcelni cislo|parc c',
  'plat.land_type': 'druh pozemku|kultura|druh',
  'plat.forest_type': 'lesni typ',
  'plat.part': 'podil',
  'plat.overlay_area': 'vymera|plocha',
  'plat.price': 'cena|sazba',
  'plat.tax': 'dan',
  'plat.digitized': 'digitalizovano',
}

/** What people call the columns here. */
export const columnName = textTable('rentals.import.columns.', [...contractColumns, ...platColumns])

const plain = (heading: string) =>
  latinise(heading)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/** For each value the column that most likely holds it, by the headings of a file. */
export function guessed(columns: readonly (ContractColumn | PlatColumn)[], headings: readonly string[]): Mapping {
  const known = headings.map(plain)
  const found = columns.flatMap(column => {
    for (const wanted of [...(usual[column]?.split('|') ?? []), plain(columnName(column))]) {
      const place = known.findIndex(heading => heading === wanted || heading.startsWith(`${wanted} `))
      if (place >= 0) return [[column, headings[place]] as const]
    }
    return []
  })
  return Object.fromEntries(found)
}

/** A line of a file that could not be used as it stands. */
export interface ImportFault {
  file: 'contracts' | 'plats'
  line: number
  /** Key of the words, and the value that they are about. */
  reason: string
  value: string
}
export interface ImportReport {
  created: number
  plats: number
  faults: ImportFault[]
  /** So many others were found after these. */
  moreFaults: number
  /** Numbers of new leases that lack a due date, an end, a price, or the cadastral area of a parcel. */
  noDue: string[]
  noEnd: string[]
  noCost: string[]
  noCadastralArea: string[]
}

const editing = { may: 'real_estate.edit', on: 'server' } as const
export const ImportConfigurationsApi = {
  getImportConfiguration: method('Orvana_Rentals_GetImportConfiguration', {
    args: [record({})],
    ...editing,
    gives: as<ImportConfiguration | undefined>(),
  }),
  submitImportConfiguration: method('Orvana_Rentals_SubmitImportConfiguration', {
    args: [ImportConfigurationSchema],
    clean: true,
    ...editing,
    gives: as<ImportConfiguration>(),
  }),
}
