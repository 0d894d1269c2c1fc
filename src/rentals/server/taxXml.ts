/*
 * Writes a tax return as the XML text that the tax portal takes. The tables payer and rows say
 * which attribute carries which value, tag writes an element without its empty values, and
 * taxReturnXml puts the lines together: the totals, the taxpayer, the parcels, then the buildings.
 * The amounts come from landFigures, buildingTaxOf and taxTotals and are rounded here just before
 * they are written. The return isn't checked here, so a caller has to look for faults first.
 */
import { toNumber, type TaxCadastralArea, type TaxLandType, twoDecimals } from '../data/landTax.ts'
import { buildingTaxOf, type TaxBuilding } from '../data/buildingTax.ts'
import { landFigures, landTypesOf, type TaxReturn, taxTotals } from '../data/taxes.ts'

/** The taxpayer, as other returns of the same portal name him. */
const isFirm = ({ personType }: TaxReturn) => personType === 'P'
/**
 * The order of the entries is the order of the attributes in VetaP. A reader may answer false or
 * an empty value, and tag then leaves the attribute out, which is how the fields of the other kind
 * of taxpayer disappear.
 */
const payer: Record<string, (head: TaxReturn) => unknown> = {
  c_ufo: head => head.regionOffice,
  c_pracufo: head => head.districtOffice,
  c_obce: head => head.municipality,
  ulice: head => head.street,
  c_pop: head => head.streetNumber,
  c_orient: head => head.orientationNumber,
  c_telef: head => head.phone,
  email: head => head.email,
  typ_ds: head => head.personType,
  // what the form asks of the other kind of taxpayer isn't his
  jmeno: head => !isFirm(head) && head.firstName,
  prijmeni: head => !isFirm(head) && head.lastName,
  rod_prijm: head => !isFirm(head) && head.birthName,
  titul: head => !isFirm(head) && head.degree,
  rod_c: head => !isFirm(head) && head.pin,
  zkrobchjm: head => isFirm(head) && head.companyName,
  ic: head => head.cid,
  // The file takes the number without its country: CZ123 becomes 123, and so does cz123.
  dic: head => head.vat.replace(/^CZ/i, ''),
  sest_jmeno: head => head.authorFirstName,
  sest_prijmeni: head => head.authorLastName,
  sest_telef: head => head.authorPhone,
  sest_email: head => head.authorEmail,
  id_ds: head => head.dataBox,
  pred_uctu: head => head.bankAccountNumberPrefix,
  c_uctu: head => head.bankAccountNumber,
  kod_banky: head => head.bankCode,
  pred_uctu2: head => head.bankAccountNumberPrefix2,
  c_uctu2: head => head.bankAccountNumber2,
  kod_banky2: head => head.bankCode2,
  opr_jmeno: head => head.signatoryFirstName,
  opr_prijmeni: head => head.signatoryLastName,
  opr_dat_nar: head => head.signatoryBirthday,
  zast_nazev: head => head.signatoryCompany,
  zast_ic: head => head.signatoryCompanyCid,
  zast_typ: head => head.signatoryType,
}

/** How the tax of a row comes about from its base. */
const STEPS = {
  whole: 'dan_pred_osvob',
  freed: 'osvob_castka',
  above: 'podil_citatel',
  below: 'podil_jmenovatel',
  local: 'mistni_koef',
} as const

/**
 * Rows of land and buildings. Their official names could not be verified: the portal refuses the file until the names of
 * its scheme stand here.
 */
const rows = {
  land: {
    tag: 'VetaPoz',
    names: {
      area: 'c_katuz',
      type: 'predmet',
      plat: 'parcela',
      legal: 'pravvz',
      size: 'vymera',
      built: 'zast',
      base: 'zaklad',
      rate: 'sazba',
      inhabitants: 'velikostni_koef',
      reason: 'osvob_duvod',
      exempt: 'osvob_vymera',
      until: 'osvob_rok',
      ...STEPS,
      tax: 'dan',
    },
  },
  building: {
    tag: 'VetaSta',
    names: {
      type: 'predmet',
      house: 'c_pop',
      unit: 'c_jednotky',
      plat: 'parcela',
      year: 'rok_dokonceni',
      legal: 'pravvz',
      size: 'vymera',
      floors: 'podlazi',
      base: 'zaklad',
      basicRate: 'zakladni_sazba',
      inhabitants: 'velikostni_koef',
      rate: 'sazba',
      business: 'podnikani_vymera',
      forBusiness: 'podnikani_dan',
      reason: 'osvob_duvod',
      exempt: 'osvob_podil',
      until: 'osvob_rok',
      ...STEPS,
      tax: 'dan',
    },
  },
} as const

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' }
/**
 * The signs are replaced in one pass, so the ampersand that an entity brings along isn't escaped
 * again. Line breaks and tabs are control characters too and become spaces, which keeps an element
 * on one line.
 */
const escaped = (value: string) =>
  value
    // control characters may stand in no XML, not even escaped
    .replace(/\p{Cc}/gu, ' ')
    .replace(/[&<>"']/g, sign => signs[sign]!)

/**
 * Zero isn't missing: a tax of 0 is written as 0. Where a zero should leave no attribute, the
 * caller turns it into an empty string first.
 */
const isMissing = (value: unknown) => value === undefined || value === null || value === '' || value === false

/** What has no value is left out. */
function tag(name: string, values: Record<string, unknown>): string {
  const said = Object.entries(values).filter(([, value]) => !isMissing(value))
  // Names go in as they are, so they must be valid XML names; values alone are escaped.
  return `<${name}${said.map(([key, value]) => ` ${key}="${escaped(String(value))}"`).join('')}/>`
}
/**
 * The type asks for a value under each name of the table, so a column can't be forgotten; an empty
 * string stands for none. Attributes come in the order of the values, not of the names.
 */
const row = <K extends string>(
  { tag: name, names }: { tag: string; names: Record<K, string> },
  values: Record<K, unknown>,
) => tag(name, Object.fromEntries(Object.entries(values).map(([key, value]) => [names[key as K], value])))

/** To the hellers that the page shows; a binary fraction has more. */
const money = (value: number): number => Number(twoDecimals(value))

/**
 * An amount freed may come as text; zero and an empty text both leave the attribute out. The
 * numerator is given only beside a denominator, so half a fraction is never written.
 */
const steps = (
  { coownerNumerator, coownerDenominator, localCoefficient }: TaxLandType | TaxBuilding,
  whole: number,
  freed: number | string,
) => ({
  whole,
  freed: Number(freed) || '',
  above: coownerDenominator && coownerNumerator,
  below: coownerDenominator,
  local: localCoefficient,
})
/**
 * Has the keys of steps, because row wants them at the later parcels of an entry too.
 */
const nothing = { whole: '', freed: '', above: '', below: '', local: '' }

/** The return in the frame of the tax portal's files. */
export function taxReturnXml({
  taxReturn,
  plats,
  buildings,
}: {
  taxReturn: TaxReturn
  plats: readonly TaxCadastralArea[]
  buildings: readonly TaxBuilding[]
}): string {
  const land = plats.flatMap(area =>
    landTypesOf(area).flatMap(type => {
      // Figured once for the whole entry, before its parcels are written. Of the rates that the
      // server gives an entry, either the one for A to D or the one for E to G is 0, so the ||
      // below picks the one that applies.
      const { taxBaseAD, taxBaseEG, landTax, totalClaimForLiberationPrice: freed, totalLandTax } = landFigures(type)
      // An entry of three parcels gives three VetaPoz lines. The base, the steps and the tax stand
      // in the first, since repeating them would count the same tax three times.
      return type.plats.map((plat, i) =>
        row(rows.land, {
          area: area.c_katuz,
          type: type.type,
          plat: plat.plat_code,
          legal: plat.legalRelationship,
          size: toNumber(plat.overlay_area),
          built: toNumber(plat.builtArea) || '',
          reason: plat.claimForLiberation,
          exempt: toNumber(plat.claimForLiberationArea) || '',
          until: plat.claimForLiberationLastYear,
          // figures of the whole entry stand at its first parcel
          base: i ? '' : taxBaseAD || taxBaseEG,
          rate: i ? '' : type.taxRateAD || type.taxRateEG,
          inhabitants: i || type.type !== 'F' ? '' : type.sizeCoefficient,
          ...(i ? nothing : steps(type, landTax, freed)),
          tax: i ? '' : money(totalLandTax),
        }),
      )
    }),
  )
  const built = buildings.map(building => {
    const figures = buildingTaxOf(building)
    // The basic rate is the building's rate plus its increase, written only where coefficient1134
    // is given: 3.5 with an increase of 1.4 makes 4.9. The other rate is the one that
    // buildingTaxOf ends with.
    return row(rows.building, {
      type: building.buildingType,
      house: building.address_number,
      unit: building.unit_number,
      plat: building.plat_code,
      year: building.year,
      legal: building.legal_relationship,
      size: toNumber(building.area),
      floors: toNumber(building.numberOfFloors) || '',
      base: figures.taxBase,
      rate: figures.resultTaxBase,
      inhabitants: building.coefficient1134,
      basicRate: building.coefficient1134 && twoDecimals((building.taxRate ?? 0) + figures.increaseTaxBase),
      business: toNumber(building.areaForBusiness) || '',
      forBusiness: figures.increaseTaxBaseBusiness || '',
      reason: building.claimForLiberation,
      exempt: toNumber(building.areaRatio) || '',
      until: building.claimForLiberationLastYear,
      tax: money(figures.totalTax),
      ...steps(building, figures.buildingTax, figures.claimForLibaration),
    })
  })
  // Reckoned from the same lists as the lines, so that the sums in VetaD belong to the rows below
  // them.
  const { totalLandTax, totalUnitTax, totalTax } = taxTotals(plats, buildings)
  const head = Object.fromEntries(Object.entries(payer).map(([name, value]) => [name, value(taxReturn)]))
  const totals = { dan_pozemky: money(totalLandTax), dan_stavby: money(totalUnitTax), dan_celkem: money(totalTax) }
  // The elements stand on lines of their own, and the empty last item ends the file with a line
  // break.
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<Pisemnost nazevSW="Orvana" verzeSW="1">',
    '<DNEDP6 verzePis="01.01">',
    tag('VetaD', {
      k_uladis: 'DNE',
      dokument: 'DP6',
      rok: taxReturn.taxPeriod,
      zemedel: taxReturn.agriculturalProduction,
      ...totals,
    }),
    tag('VetaP', head),
    ...land,
    ...built,
    '</DNEDP6>',
    '</Pisemnost>',
    '',
  ].join('\n')
}
