/** An invented corner of the cadastre that has nothing to do with the sample farm's village: a hundred metres a parcel. */
export const AREA = { kod: 693936, nazev: 'Jáma' }

/**
 * One square of the invented land, from which both XML documents below are written, so that its
 * number, area and sheet agree in them.
 */
export interface StandInParcel {
  id: number
  stem: number
  /**
   * Null for a number without a part; the XML then has an empty element.
   */
  part: number | null
  isBuilding: boolean
  kind: number
  squareMetres: number
  /**
   * The very object from `sheets`, since `sheetXml` finds its parcels by identity.
   */
  sheet: StandInSheet
  /**
   * Closed: the last point repeats the first.
   */
  ring: [x: number, y: number][]
}
export interface StandInSheet {
  id: number
  number: number
}

/**
 * Twelve columns and six rows make 72 parcels, 1,200 metres from west to east and 600 from south
 * to north.
 */
const [COLUMNS, ROWS, SIDE] = [12, 6, 100]
/** South-western corner, close to where four of the squares meet in which land is asked for. */
const [WEST, SOUTH] = [-780_600, -1_150_300]

/**
 * Four parcels share a sheet, which gives 18 sheets numbered 77 to 94. The number of parcels has
 * to stay divisible by four, or the last of them would find no sheet.
 */
export const sheets: StandInSheet[] = Array.from({ length: (COLUMNS * ROWS) / 4 }, (_, i) => ({
  id: 2_345_678_901 + i,
  number: 77 + i,
}))

/**
 * Neighbouring pairs share a stem: parcels 0 and 1 are 999/1 and 999/2, and the last, 71, is
 * 964/2. The building at index 5 breaks the pattern with stem 5 and no part, so 997/1 has no 997/2
 * beside it. Its sheet is at index 5 >> 2 = 1, number 78.
 */
export const parcels: StandInParcel[] = Array.from({ length: COLUMNS * ROWS }, (_, i) => {
  // Counts eastwards along a row, then one row north: index 13 is column 1 of row 1, with its
  // corner at -780500, -1150200.
  const [x, y] = [WEST + (i % COLUMNS) * SIDE, SOUTH + Math.floor(i / COLUMNS) * SIDE]
  const isBuilding = i === 5
  return {
    id: 1_234_567_001 + i,
    stem: isBuilding ? 5 : 999 - (i >> 1),
    part: isBuilding ? null : (i % 2) + 1,
    isBuilding,
    kind: isBuilding ? 13 : 2,
    squareMetres: SIDE * SIDE,
    sheet: sheets[i >> 2]!,
    // clockwise, as the service draws outer rings
    ring: [
      [x, y],
      [x, y + SIDE],
      [x + SIDE, y + SIDE],
      [x + SIDE, y],
      [x, y],
    ],
  }
})

/** A property sheet as the office writes it: numbers padded, many elements empty, names where it happens to put them. */
export function sheetXml(sheet: StandInSheet): string {
  // Compares objects, not numbers: a copy of a sheet would come out without parcels.
  const land = parcels.filter(parcel => parcel.sheet === sheet)
  // Sheet 77 alone has two owners, a person and a firm with a half each. The others have one owner
  // and an empty share.
  const isShared = sheet.number === 77
  // Sheet 77 carries its owners' names in `OPSUB_NAZEV`; the others leave that empty and use
  // `VLA_IDENT`, so a reader has to handle both places. The `id` of a parcel merely counts within
  // the document from 1, while `tel_id` carries its lasting id.
  return `<?xml version="1.0" encoding="UTF-8"?>
<VypisZKatastruNemovitosti><LIST_TEXT><TEXTY>
<ZAHLAVI_LV><OKRES><nuts4>CZ0315</nuts4><nazev>Prachatice</nazev></OKRES><OBEC><kod>550426</kod><nazev>Mičovice</nazev></OBEC>
<KATASTR_UZEMI><kod>${AREA.kod}</kod><nazev>${AREA.nazev}</nazev><nazev_puv/></KATASTR_UZEMI><CIS_RADA>2</CIS_RADA>
<TEL_ID>${sheet.id}</TEL_ID><CISLO_LV>${sheet.number}</CISLO_LV></ZAHLAVI_LV>
<VLASTNICI_JINI_OPRAVNENI><TYP_VZTAHU><TYP_VZTAHU>Vlastnické právo</TYP_VZTAHU><SUBJEKTY>${
    isShared
      ? `<SUBJEKT><OPSUB_TYP>OFO</OPSUB_TYP><OPSUB_NAZEV><id>11</id><prijmeni>Vymyšlený</prijmeni><jmeno>Jan</jmeno></OPSUB_NAZEV>
<OPSUB_IDENT><id>11</id><rc6>600101</rc6><rc7>1111</rc7><ico/></OPSUB_IDENT><PODIL><citatel>1</citatel><jmenovatel>2</jmenovatel></PODIL></SUBJEKT>
<SUBJEKT><OPSUB_TYP>OPO</OPSUB_TYP><OPSUB_NAZEV><id>12</id><nazev>Kámen &amp; spol.</nazev></OPSUB_NAZEV>
<OPSUB_IDENT><id>12</id><ico>00045675</ico></OPSUB_IDENT><PODIL><citatel>1</citatel><jmenovatel>2</jmenovatel></PODIL></SUBJEKT>`
      : `<SUBJEKT><VLA_IDENT><oprav_subjekt><id>${sheet.number}1</id><jmeno>Karel</jmeno><prijmeni>Smyšlený</prijmeni>
<adresa><adresni_misto>21712345</adresni_misto><nazev_ulice/><cp_ce>1</cp_ce><cislo_domovni>14</cislo_domovni>
<obec>Mičovice</obec><psc>38401</psc></adresa></oprav_subjekt></VLA_IDENT><OPSUB_TYP>OFO</OPSUB_TYP>
<OPSUB_NAZEV/><OPSUB_IDENT><id>${sheet.number}1</id><jmeno/><rc6>550505</rc6><rc7>0505</rc7></OPSUB_IDENT><PODIL/></SUBJEKT>`
  }</SUBJEKTY></TYP_VZTAHU></VLASTNICI_JINI_OPRAVNENI>
<POZEMKY>${land
    .map(
      (parcel, i) => `<PARCELA><PAR_IDENT><parcela><id>${i + 1}</id>${numberXml(parcel)}</parcela></PAR_IDENT>
<VYMERA_PARCELY>${parcel.squareMetres}</VYMERA_PARCELY><DRUH_POZ>${kindName(parcel)}</DRUH_POZ><ZP_VYUZITI/>${houseXml(parcel)}</PARCELA>`,
    )
    .join('')}</POZEMKY>
</TEXTY></LIST_TEXT><LIST_ZAPATI_LV><ZAPATI_LV><KP>Katastrální pracoviště Prachatice</KP></ZAPATI_LV></LIST_ZAPATI_LV>
<VYHOTOVENO>01.12.2026  09:00:07</VYHOTOVENO></VypisZKatastruNemovitosti>`
}

/**
 * The sheet's id and number come from the parcel, but the owner is the same for each parcel and
 * doesn't follow the owners in `sheetXml`.
 */
export const parcelXml = (parcel: StandInParcel): string => `<?xml version="1.0" encoding="UTF-8"?>
<InformaceOParcelach><KATASTRY><KATASTR><OKRES><nuts4>CZ0315</nuts4><nazev>Prachatice</nazev></OKRES>
<KATUZE><kod>${AREA.kod}</kod><nazev>${AREA.nazev}</nazev></KATUZE><PARCELY_KN><PARCELA_KN>
<PARCELNI_CISLO><parcela><id>1</id>${numberXml(parcel)}</parcela></PARCELNI_CISLO><VYMERA_PARCELY>${parcel.squareMetres}</VYMERA_PARCELY>
<DRUH_POZEMKU>${kindName(parcel)}</DRUH_POZEMKU>${houseXml(parcel)}<VLASTNICTVI><LV><tel_id>${parcel.sheet.id}</tel_id>
<cislo_tel>${parcel.sheet.number}</cislo_tel></LV><SUBJEKTY><SUBJEKT><VLA_IDENT><oprav_subjekt><id>11</id><jmeno>Jan</jmeno>
<prijmeni>Vymyšlený</prijmeni></oprav_subjekt></VLA_IDENT><PODIL/><TYPRAV_NAZEV>Vlastnické právo</TYPRAV_NAZEV></SUBJEKT></SUBJEKTY>
</VLASTNICTVI></PARCELA_KN></PARCELY_KN></KATASTR></KATASTRY></InformaceOParcelach>`

/**
 * Stems are padded on the left to five characters and parts on the right to four: 999/1 is written
 * as `  999` and `1   `, so readers have to trim them.
 */
const numberXml = ({ id, stem, part, isBuilding }: StandInParcel) =>
  `<zkratka/><druh_cis>${isBuilding ? 'St.' : ''}</druh_cis><par_cis>${String(stem).padStart(5)}</par_cis>
<podd_cis>${part === null ? '' : String(part).padEnd(4)}</podd_cis><tel_id>${id}</tel_id>`
/**
 * Goes by `isBuilding`, not by `kind`; changing only `kind` leaves the XML as it was.
 */
const kindName = ({ isBuilding }: StandInParcel) => (isBuilding ? 'zastavěná plocha a nádvoří' : 'orná půda')
/**
 * Only the building gets a `SOUCASTI_STAVBA` element; for other parcels it is absent, not empty.
 */
const houseXml = ({ isBuilding }: StandInParcel) =>
  isBuilding
    ? `<SOUCASTI>a</SOUCASTI><SOUCASTI_STAVBA><stavba><typbud_zkr>č.p.</typbud_zkr><cisla_domovni>14</cisla_domovni>
<vyuziti_zkr>rod.dům</vyuziti_zkr></stavba></SOUCASTI_STAVBA>`
    : '<SOUCASTI>n</SOUCASTI>'
