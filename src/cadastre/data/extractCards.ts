/*
 * Turns stored extracts, whose elements sit in nested lists, into flat cards of text that is ready
 * to show. parcelCards, sheetCards and overviewCards each read one shape of extract: they walk
 * repeated elements with elementsAt, single values with textAt, and share fact, buildingOn and
 * ownerCards. Absence travels as an empty string, which fact turns into no entry at all, so the
 * builders can list whatever might be there without checking it first.
 */
import { textTable } from '../../platform/data.ts'
import { codeOf, cuzkData, entitledIn, parcelId } from './cuzkData.ts'
import { elementsAt, type Extract, getExtractValue, textAt } from './extracts.ts'

/** What an extract says, in cards of labels and values. Labels are the endings of their texts; what it doesn't say is left out. */
export interface Fact {
  /**
   * Taken from the parameter of factLabel, so the type follows the table below and the two can't
   * drift apart.
   */
  label: Parameters<typeof factLabel>[0]
  value: string
}
export interface Card {
  title: Parameters<typeof cardTitle>[0]
  /** What stands in the heading beside it, such as a name. */
  name?: string
  /**
   * In the order in which they were put together. A label may occur twice: land with a house on it
   * can have a use of its own and one for the house.
   */
  facts: Fact[]
}

export const cardTitle = textTable('cadastre.extract.title.', [
  'parcel',
  'building',
  'owner',
  'sheet',
  'land',
  'unit',
  'made',
  'owned',
])
export const factLabel = textTable('cadastre.extract.', [
  'address',
  'area',
  'areaKind',
  'cadastralArea',
  'companyId',
  'district',
  'houseNumbers',
  'id',
  'kind',
  'landType',
  'made',
  'map',
  'municipality',
  'office',
  'parcelCount',
  'parcels',
  'part',
  'personalId',
  'protection',
  'relation',
  'seal',
  'share',
  'sheet',
  'temporary',
  'use',
])

/**
 * Gives a list of one or of none, so that callers can spread it into their facts. Only the empty
 * text is dropped; '0' is a text like others and stays.
 */
const fact = (label: Parameters<typeof factLabel>[0], value: string): Fact[] => (value ? [{ label, value }] : [])
/** All texts at the end of a path. */
function textsAt(path: readonly string[], object: unknown): string {
  // The path needs at least one name. The last is split off because elementsAt keeps elements only
  // and would drop the texts that are wanted here.
  const last = path.at(-1)!
  const texts = elementsAt(path.slice(0, -1), object).flatMap(element => element[last] ?? [])
  // What isn't a text becomes empty and goes out with the blanks: [' 12 ', '', '14'] gives '12,
  // 14'.
  return texts
    .map(text => (typeof text === 'string' ? text.trim() : ''))
    .filter(Boolean)
    .join(', ')
}
/**
 * Numerator 1 and denominator 2 give '1/2'. Without a numerator the answer is empty, and fact then
 * leaves the share out.
 */
const fraction = (share: readonly string[], object: unknown) => {
  const above = textAt([...share, 'citatel'], object)
  return above && `${above}/${textAt([...share, 'jmenovatel'], object)}`
}
/**
 * Hands codeOf the element itself, which textAt would have answered with an empty text.
 */
const numberAt = (path: readonly string[], object: unknown) => codeOf(getExtractValue(path, object))
/**
 * The empty text must be passed on before Number sees it, as Number('') is 0 and a missing area
 * would read as 0 m². '12345' becomes '12 345 m²', with a space that keeps the unit on the
 * number's line.
 */
const squareMetres = (text: string) => text && `${Number(text).toLocaleString('cs-CZ')}\u00a0m²`

/** Houses belong to the land, unless somebody else owns them. */
const buildingsOn = (parcel: Extract): Extract[] =>
  ['SOUCASTI_STAVBA', 'STAVBA_NA_PARCELE'].flatMap(place => elementsAt([place, 'stavba'], parcel))
/**
 * For the `stavba` elements of parcels, of land on a sheet and of units. The BUDOVA elements of a
 * sheet are built differently, so sheetCards reads those itself.
 */
const buildingOn = (building: Extract): Fact[] => [
  ...fact('kind', textAt(['typbud_zkr'], building)),
  ...fact('houseNumbers', textsAt(['cisla_domovni'], building)),
  ...fact('use', textAt(['vyuziti_zkr'], building)),
  ...fact('temporary', textAt(['docasna'], building)),
]

/**
 * Compared as text, because textAt answers with texts.
 */
const REGISTRATION_NUMBER = '2'

function addressOf(person: Extract): string {
  const at = (name: string) => textAt(['adresa', name], person)
  // '12' and '3' give '12/3'; if only one of them is there, it stands without a slash.
  const house = [at('cislo_domovni'), at('cislo_orientacni')].filter(Boolean).join('/')
  // a village without streets tells which row of numbers is meant
  const row = house && (at('cp_ce') === REGISTRATION_NUMBER ? 'č.ev.' : 'č.p.')
  // With a street this gives 'Dlouhá 12/3', without one 'č.p. 12/3'. When there is no house number
  // either, row is empty too, and the whole part drops out.
  const street = [at('nazev_ulice') || row, house].filter(Boolean).join(' ')
  const town = [at('psc'), at('obec')].filter(Boolean).join(' ')
  // From the narrowest place to the widest. Empty parts are filtered before joining, so no stray
  // commas remain.
  const parts = [street, at('cast_obce'), at('mestska_cast'), at('mestsky_obvod'), town, at('dod_posta'), at('stat')]
  return parts.filter(Boolean).join(', ')
}

/** Each entitled person of a subject, with the share and the kind of right. */
function ownerCards(subjects: readonly Extract[], relation = ''): Card[] {
  // Several persons entitled in one subject get a card each, all with the same share, since PODIL
  // belongs to the subject. The subject's own kind of right goes before the relation that the
  // caller hands in.
  return subjects.flatMap(subject =>
    entitledIn(subject).map((owner): Card => ({
      title: 'owner',
      name: cuzkData.getName(owner),
      facts: [
        ...fact('share', cuzkData.getPartString(subject.PODIL) ?? ''),
        ...fact('relation', textAt(['TYPRAV_NAZEV'], subject) || relation),
        ...fact('companyId', cuzkData.getCompanyId(owner)),
        ...fact('personalId', cuzkData.getPersonalIdString(owner)),
        ...fact('address', addressOf(owner as Extract)),
      ],
    })),
  )
}

/** The office's information about one parcel. */
export function parcelCards(extract: Extract | null | undefined): Card[] {
  // Only the first parcel counts. A null extract needs no check of its own: elementsAt gives an
  // empty list for it, and parcel is then undefined.
  const [parcel] = elementsAt(['KATASTR', 'PARCELY_KN', 'PARCELA_KN'], extract)
  if (!parcel) return []
  const buildings = buildingsOn(parcel)
  return [
    {
      title: 'parcel',
      name: numberAt(['PARCELNI_CISLO', 'parcela'], parcel),
      facts: [
        ...fact('area', squareMetres(textAt(['VYMERA_PARCELY'], parcel))),
        ...fact('landType', textAt(['DRUH_POZEMKU'], parcel)),
        ...fact('use', textAt(['ZP_VYUZITI'], parcel)),
        ...fact('protection', textsAt(['OCHRANA', 'zpochr'], parcel)),
        ...fact('sheet', textAt(['VLASTNICTVI', 'LV', 'cislo_tel'], parcel)),
        ...fact('part', textAt(['DIL'], parcel)),
        ...fact('id', parcelId(getExtractValue(['PARCELNI_CISLO', 'parcela'], parcel))),
        ...fact('areaKind', textAt(['URC_VYMERY'], parcel)),
        ...fact('map', textAt(['MAPA'], parcel)),
      ],
    },
    ...buildings.map((building): Card => ({ title: 'building', facts: buildingOn(building) })),
    ...ownerCards(elementsAt(['VLASTNICTVI', 'SUBJEKTY', 'SUBJEKT'], parcel)),
  ]
}

/** A whole property sheet: its head, whose it is, the land, buildings and units on it, and when it was made. */
export function sheetCards(extract: Extract | null | undefined): Card[] {
  if (!extract) return []
  // Each TEXTY element brings its own run of cards, so that a head stays before the owners, land,
  // buildings and units that belong to it. The name of a TYP_VZTAHU group goes to ownerCards for
  // subjects that name no right themselves. The use and kind of a unit may stand under `_` or
  // directly in the element; textAt is empty for an element, so the second try only finds a plain
  // text.
  const cards = elementsAt(['LIST_TEXT', 'TEXTY'], extract).flatMap((text): Card[] => [
    {
      title: 'sheet',
      name: textAt(['ZAHLAVI_LV', 'CISLO_LV'], text),
      facts: [
        ...fact('cadastralArea', textAt(['ZAHLAVI_LV', 'KATASTR_UZEMI', 'nazev'], text)),
        ...fact('municipality', textAt(['ZAHLAVI_LV', 'OBEC', 'nazev'], text)),
        ...fact('district', textAt(['ZAHLAVI_LV', 'OKRES', 'nazev'], text)),
      ],
    },
    ...elementsAt(['VLASTNICI_JINI_OPRAVNENI', 'TYP_VZTAHU'], text).flatMap(relation =>
      ownerCards(elementsAt(['SUBJEKTY', 'SUBJEKT'], relation), textAt(['TYP_VZTAHU'], relation)),
    ),
    ...elementsAt(['POZEMKY', 'PARCELA'], text).map((parcel): Card => ({
      title: 'land',
      name: numberAt(['PAR_IDENT', 'parcela'], parcel),
      facts: [
        ...fact('area', squareMetres(textAt(['VYMERA_PARCELY'], parcel))),
        ...fact('landType', textAt(['DRUH_POZ'], parcel)),
        ...fact('use', textAt(['ZP_VYUZITI'], parcel)),
        ...fact('protection', textsAt(['ZP_OCHRANY', 'zpochr'], parcel)),
        ...fact('seal', textAt(['PLOMBA_PARCELY'], parcel)),
        ...buildingsOn(parcel).flatMap(buildingOn),
      ],
    })),
    ...elementsAt(['STAVBY', 'BUDOVA'], text).map((building): Card => ({
      title: 'building',
      name: [
        textAt(['CISLO_DOMOVNI', 'stavba', 'typbud_zkr'], building),
        textsAt(['CISLO_DOMOVNI', 'stavba', 'cisla_domovni'], building),
      ]
        .filter(Boolean)
        .join(' '),
      facts: [
        ...fact('municipality', textAt(['CISLO_DOMOVNI', 'stavba', 'caobce'], building)),
        ...fact('use', textAt(['ZP_VYUZITI'], building)),
        ...fact(
          'parcels',
          elementsAt(['PARCELY', 'PAR_IDENT'], building)
            .map(place => numberAt(['parcela'], place))
            .join(', '),
        ),
      ],
    })),
    ...elementsAt(['JEDNOTKY', 'JEDNOTKA'], text).map((unit): Card => ({
      title: 'unit',
      name: textAt(['CISLO_JEDNOTKY', 'jednotka', 'jed_ident'], unit),
      facts: [
        ...fact('use', textAt(['ZP_VYUZITI', '_'], unit) || textAt(['ZP_VYUZITI'], unit)),
        ...fact('kind', textAt(['TYP_JEDNOTKY', '_'], unit) || textAt(['TYP_JEDNOTKY'], unit)),
        ...fact('share', fraction(['PODIL_B'], unit)),
        ...elementsAt(['BUDOVY', 'BUDOVA', 'JED_OPSUB', 'stavba'], unit).flatMap(buildingOn),
      ],
    })),
  ])
  // Read from the extract itself and not from its texts, so it comes once, after all of them.
  const made = [
    ...fact('made', textAt(['VYHOTOVENO'], extract)),
    ...fact('office', textAt(['LIST_ZAPATI_LV', 'ZAPATI_LV', 'KP'], extract)),
  ]
  // A card without facts would be a bare heading, so it is left out.
  return made.length ? [...cards, { title: 'made', facts: made }] : cards
}

/** All that somebody owns, a card for each cadastral area with its sheets. */
export function overviewCards(extract: Extract | null | undefined, nameOf: (operation: string) => string): Card[] {
  // Wraps each person in lists and names like those of a sheet's subject, so that ownerCards can
  // read both. No share or right is put in, as here these belong to the single sheets below.
  const owners = elementsAt(['OPRAV_SUBJEKT'], extract).map(person => ({ VLA_IDENT: [{ oprav_subjekt: [person] }] }))
  // The loops are nested because a sheet's card also needs the names of the area and district
  // around it, which the sheet element isn't asked for.
  return [
    ...ownerCards(owners),
    ...elementsAt(['OKRESY'], extract).flatMap(district =>
      elementsAt(['KATASTR_UZEMI'], district).flatMap(area =>
        elementsAt(['LV'], area).map((sheet): Card => ({
          title: 'owned',
          name: textAt(['CISLO_LV'], sheet),
          facts: [
            ...fact('cadastralArea', textAt(['nazev'], area)),
            ...fact('district', textAt(['nazev'], district)),
            ...fact('relation', nameOf(textAt(['TYP_OPERACE'], sheet))),
            ...fact('share', fraction(['PODIL'], sheet)),
            ...fact('parcelCount', textAt(['POCET_PARCEL'], sheet)),
            ...fact('area', squareMetres(textAt(['VYMERA'], sheet))),
          ],
        })),
      ),
    ),
  ]
}
