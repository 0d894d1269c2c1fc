/*
 * Builds made-up extracts, with the element names of the cadastral office, from the invented
 * sheets and parcels of the register. Each exported builder nests plain objects and hands them to
 * `extractOf`: a whole property sheet, a single parcel, or everything held by the owner with a
 * given `ico`. The small helpers for numbers, owners and houses are shared, so a parcel reads
 * alike in its sheet and in its own document. The caller passes `now`, which lets a document bear
 * a past date.
 */
import { writeDate } from '../../../core/data/dates.ts'
import { type Extract, extractOf, type Written } from '../../data/extracts.ts'
import type { Entitled } from './owners.ts'
import { type SampleParcel, sampleRegister, type SampleSheet } from './register.ts'

const OFFICE = 'Katastrální úřad pro Vysočinu, Katastrální pracoviště Jihlava'
const DISTRICT = { nazev: 'Jihlava', nuts4: 'CZ0632' }

/** The office pads its numbers, and gives each parcel another id within the extract. */
const numberOf = ({ plat, use, stem, part }: SampleParcel) => ({
  parcela: {
    id: plat.cuzk_id_2.slice(-4),
    druh_cis: use === 'building' ? 'St.' : '',
    par_cis: stem.padStart(5),
    podd_cis: part?.padEnd(4) ?? '',
    tel_id: plat.cuzk_id_2,
  },
})

/**
 * A missing share leaves `PODIL` empty, while [1, 2] becomes `citatel` 1 and `jmenovatel` 2. The
 * name of the right is left to the callers, which put it in different places.
 */
const subjectOf = ({ subject, share }: Entitled): { readonly [name: string]: Written } => ({
  PODIL: share ? { citatel: share[0], jmenovatel: share[1] } : '',
  VLA_IDENT: { oprav_subjekt: subject },
})
/**
 * The `ico` decides first, so a subject that has one is 'OPO' even if a spouse is named too.
 */
const kindOf = ({ ico, bsm1_jmeno: spouse }: Entitled['subject']) => (ico ? 'OPO' : spouse ? 'BSM' : 'OFO')

const uses: Partial<Record<SampleParcel['use'], string>> = { way: 'ostatní komunikace', water: 'rybník' }

/** A house belongs to the land that it stands on, and has the parcel's number. */
const houseOn = ({ use, stem }: SampleParcel) =>
  use === 'building'
    ? {
        SOUCASTI: 'a',
        SOUCASTI_STAVBA: { stavba: { typbud_zkr: 'č.p.', cisla_domovni: stem, vyuziti_zkr: 'rod.dům' } },
      }
    : { SOUCASTI: 'n' }
const protectedLand = ({ use }: SampleParcel) =>
  use === 'field' || use === 'meadow' || use === 'garden' ? { zpochr: 'zemědělský půdní fond' } : undefined

/** The property sheet as the cadastral office would write it now. */
export function sheetDocument({ id, number, area, rights, parcels }: SampleSheet, now: Date): Extract {
  // A sheet without houses must get no `STAVBY` at all: `houses.length && ...` is then 0, and
  // spreading 0 adds nothing.
  const houses = parcels.filter(({ use }) => use === 'building')
  const [obec = ''] = area.obec_okres.split(' (')
  return extractOf({
    VYHOTOVENO: writeDate(now, 'dd.MM.yyyy HH:mm:ss'),
    LIST_TEXT: {
      TEXTY: {
        ZAHLAVI_LV: {
          OKRES: DISTRICT,
          OBEC: { nazev: obec, kod: area.c_obce },
          KATASTR_UZEMI: { nazev: area.n_katuz, kod: area.c_katuz },
          CISLO_LV: number,
          TEL_ID: id,
        },
        VLASTNICI_JINI_OPRAVNENI: {
          TYP_VZTAHU: rights.map(({ name, entitled }) => ({
            TYP_VZTAHU: name,
            SUBJEKTY: {
              SUBJEKT: entitled.map(each => ({
                ...subjectOf(each),
                OPSUB_TYP: kindOf(each.subject),
                OPSUB_IDENT: { id: each.subject.id },
              })),
            },
          })),
        },
        POZEMKY: {
          PARCELA: parcels.map(parcel => ({
            PAR_IDENT: numberOf(parcel),
            VYMERA_PARCELY: parcel.plat.area,
            DRUH_POZ: parcel.plat.land_type_name.toLowerCase(),
            ZP_VYUZITI: uses[parcel.use],
            ZP_OCHRANY: protectedLand(parcel),
            ...houseOn(parcel),
          })),
        },
        ...(houses.length && {
          STAVBY: {
            BUDOVA: houses.map(house => ({
              ID: `${house.plat.cuzk_id_2}1`,
              CISLO_DOMOVNI: {
                stavba: { caobce: area.n_katuz, cisla_domovni: house.stem, typbud_zkr: 'č.p.' },
              },
              ZP_VYUZITI: 'rodinný dům',
              PARCELY: { PAR_IDENT: numberOf(house) },
            })),
          },
        }),
      },
    },
    LIST_ZAPATI_LV: { ZAPATI_LV: { KP: OFFICE } },
  })
}

/** What the office says of one parcel: an entry of `KATASTRY` in its information about parcels. */
export function parcelDocument(parcel: SampleParcel): Extract {
  const { plat, sheet } = parcel
  // Rights are flattened here: two rights with one and two owners give three `SUBJEKT` entries,
  // each with its right in `TYPRAV_NAZEV`, whereas a property sheet groups the owners under the
  // right.
  return extractOf({
    KATASTR: {
      KATUZE: { nazev: plat.cadastral_area_name, kod: plat.cadastral_area_code },
      PARCELY_KN: {
        PARCELA_KN: {
          PARCELNI_CISLO: numberOf(parcel),
          VLASTNICTVI: {
            LV: { cislo_tel: sheet.number },
            SUBJEKTY: {
              SUBJEKT: sheet.rights.flatMap(({ name, entitled }) =>
                entitled.map(each => ({ ...subjectOf(each), TYPRAV_NAZEV: name })),
              ),
            },
          },
          VYMERA_PARCELY: plat.area,
          URC_VYMERY: 'Ze souřadnic v S-JTSK',
          DRUH_POZEMKU: plat.land_type_name.toLowerCase(),
          ZP_VYUZITI: uses[parcel.use],
          OCHRANA: protectedLand(parcel),
          MAPA: 'DKM',
          ...houseOn(parcel),
        },
      },
    },
  })
}

/** All that somebody owns, by districts and areas. */
export function overviewDocument(ico: string, now: Date): Extract {
  // A sheet that names the owner under two rights comes twice, with the share of each. If nobody
  // matches, the list is empty and `OPRAV_SUBJEKT` has no value.
  const owned = sampleRegister().sheets.flatMap(sheet =>
    sheet.rights.flatMap(({ entitled }) =>
      entitled.filter(({ subject }) => subject.ico === ico).map(each => ({ ...each, sheet })),
    ),
  )
  // Areas are told apart by object identity, here and in the filter below, so sheets of one area
  // must share the same `area` object; equal copies would make separate entries.
  const areas = new Set(owned.map(({ sheet }) => sheet.area))
  // `VYMERA` adds up whole parcels regardless of the share: half of a sheet with parcels of 1000
  // and 500 gives 1500 beside a `PODIL` of 1/2. A missing share counts as 1/1.
  return extractOf({
    VYHOTOVENO: writeDate(now, 'dd.MM.yyyy HH:mm:ss'),
    OPRAV_SUBJEKT: owned[0]?.subject,
    OKRESY: {
      ...DISTRICT,
      KATASTR_UZEMI: [...areas].map(area => ({
        nazev: area.n_katuz,
        kod: area.c_katuz,
        LV: owned
          .filter(({ sheet }) => sheet.area === area)
          .map(({ sheet: { number, id, parcels }, share = [1, 1] }) => ({
            CISLO_LV: number,
            TEL_ID: id,
            TYP_OPERACE: 'VLA',
            PODIL: { citatel: share[0], jmenovatel: share[1] },
            POCET_PARCEL: parcels.length,
            VYMERA: parcels.reduce((sum, { plat }) => sum + plat.area, 0),
          })),
      })),
    },
  })
}
