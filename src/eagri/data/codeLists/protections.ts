import { sortedInCzech } from '../../../core/data/czech.ts'
import {
  anything,
  as,
  collection,
  date,
  edited,
  flag,
  list,
  method,
  publication,
  record,
  text,
  withoutMarks,
} from '../../../platform/data.ts'
import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import {
  codeOf,
  EntryRefusals,
  nameMustFit,
  offered,
  removal,
  save,
  selectOptions,
  SOMETHING,
  beforeField,
  mustFind,
  ownEntry,
} from './entries.ts'

/** Metres to keep, by class of nozzle; the register may leave a class out or write "nelze". */
export interface ProtectiveZoneRow {
  PLODINY_TEXT?: string | null
  [nozzle: string]: unknown
}

export interface Restriction {
  ZKR?: string | null
  UDAJ?: string | null
  VYZNAM?: string | null
  POZNAMKA?: string | null
  OCHRANNA_PASMA?: OneOrMany<ProtectiveZoneRow>
}

export interface ApprovedUse {
  PLODINA?: string
  /** Pest, disease or weed that the product is used against. */
  SO?: string
  DAVKA?: string
  POZNAMKA?: string
  /** Crops ("PL") or crop groups ("SK") by their codes in the crop register. */
  PLODINY?: OneOrMany<{ TYP: 'PL' | 'SK'; KOD: string }>
}

export interface Substance {
  ID?: string
  NAZEV?: string
  MNOZSTVI?: string
  MJ?: string
}

/** An authorisation of the product; the last one counts. */
export interface Decision {
  ID?: string
  DRZ_ROZH?: string
  D_NABYLO_PR_MOCI?: string
  D_PLATNE_DO?: string | null
  EKO?: boolean
  B_FCE?: string
  REG_CISLO?: string
  UL?: OneOrMany<Substance>
  PRILOHY?: OneOrMany<{ URL: string; NAZEV?: string; TYP_POPIS?: string }>
  POUZITI?: OneOrMany<ApprovedUse>
  UDAJE?: OneOrMany<Restriction>
}

export interface Product {
  _id?: string
  OJP?: string
  ROZHODNUTI?: OneOrMany<Decision>
}

/** What the restriction parser reads: abbreviation, meaning and note joined to one text. */
export interface RestrictionItem {
  _id: string
  OCHRANNA_PASMA?: OneOrMany<ProtectiveZoneRow>
}

/** A farm's own product. */
export const UserPlantsProtectionsSchema = record({
  _id: text().optional(),
  OJP: text().pattern(SOMETHING).label('eagri.codeLists.protectionSearch.name'),
  OJP_na: text(),
  ROZHODNUTI: list(
    record({
      ID: text().optional(),
      EKO: flag().optional(),
      B_FCE: text().optional(),
      REG_CISLO: text().optional(),
      UL: list(
        record({
          ID: text().optional(),
          NAZEV: text().optional(),
          MNOZSTVI: text().optional(),
          MJ: text().optional(),
        }),
      ).optional(),
    }),
  )
    .optional()
    .label('eagri.codeLists.protectionDecision'),
  created: date(),
  last_update: date(),
})

/** What is filled in of it. */
export const UserPlantsProtectionForm = UserPlantsProtectionsSchema.pick(
  '_id',
  'OJP',
  'ROZHODNUTI.$.EKO',
  'ROZHODNUTI.$.B_FCE',
  'ROZHODNUTI.$.UL.$.NAZEV',
  'ROZHODNUTI.$.UL.$.MNOZSTVI',
  'ROZHODNUTI.$.UL.$.MJ',
)

/** As the form shows them: without the rows that stand open there and hold nothing. */
function asFilledIn(decisions: unknown) {
  const shown = asList(decisions as OneOrMany<Decision>).map(({ EKO, B_FCE, UL }) => {
    const substances = asList(UL).filter(({ NAZEV, MNOZSTVI, MJ }) => NAZEV || MNOZSTVI || MJ)
    return { ...(EKO && { EKO }), ...(B_FCE && { B_FCE }), ...(substances.length && { UL: substances }) }
  })
  return shown.filter(decision => Object.keys(decision).length)
}

/** The decisions, put into the product as the list that they are meant to be. */
function decisionsOf(product: Product | null | undefined): Decision[] | undefined {
  if (!product?.ROZHODNUTI) return undefined
  return (product.ROZHODNUTI = [...asList(product.ROZHODNUTI)])
}

export const EagriPlantsProtections = collection(
  'Kelmora.EagriPlantsProtections',
  record({
    _id: text().optional(),
    OJP: text().optional(),
    OJP_na: text().optional(),
    ROZHODNUTI: anything<OneOrMany<Decision>>().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
    created: date().optional(),
    /** Since when the farm chooses it no more. */
    archived: date().optional(),
    last_update: date().optional(),
    /** From the short list that stands in for the register: the state doesn't know it by this id. */
    is_sample: flag().optional(),
  }).open(),
  {
    indexes: ['user_id', 'company_id'],
    finders: {
      PUB: {
        ALL: publication('Orvana_Eagri_PlantsProtections_All', { may: 'signedIn' }),
        /** Names alone, for select fields. */
        ALL_SELECT: publication('Orvana_Eagri_PlantsProtections_AllSelect', { may: 'signedIn' }),
        USERS_ALL: publication('Orvana_Eagri_PlantsProtections_UsersAll', { may: 'signedIn' }),
      },

      /** The register gives a single use as it is, and a decision without any needs one to be drawn. */
      fixArrays<P extends Product>(product: P): P {
        for (const decision of decisionsOf(product) ?? [])
          decision.POUZITI = decision.POUZITI ? [...asList(decision.POUZITI)] : [{}]
        return product
      },

      /** Why the product is sprayed: the organisms of its last decision. */
      extractTargetOrganism(product: Product | null | undefined): string | null {
        const decision = decisionsOf(product)?.at(-1)
        if (!decision?.POUZITI) return null
        const uses = (decision.POUZITI = [...asList(decision.POUZITI)])
        return uses
          .map(use => use.SO)
          .filter(Boolean)
          .join(', ')
      },

      getSelectOptions({ list }: { list?: readonly string[] | null | undefined } = {}) {
        const products = this.find(offered(list), { fields: { OJP: 1, OJP_na: 1, user_id: 1 } }).fetch()
        return sortedInCzech(products, product => product.OJP)
      },
    },
  },
)

const reading = { may: 'signedIn', refused: EntryRefusals.search } as const
const byId = UserPlantsProtectionsSchema.pick('_id')

export const EagriPlantsProtectionsApi = {
  createTypeId: codeOf,

  createOrUpdateUserPlantsProtection: method('Orvana_UserPlantsProtections_Submit', {
    args: [UserPlantsProtectionForm.extend({ before: beforeField() })],
    may: 'enumerations.edit',
    refused: EntryRefusals.product,
    run({ _id, before: began, ...sent }): void {
      const shown = <P extends object>(product: P & { ROZHODNUTI?: unknown }) => ({
        ...product,
        ROZHODNUTI: asFilledIn(product.ROZHODNUTI),
      })
      const stored = _id ? shown(mustFind(EagriPlantsProtections, ownEntry(_id))) : undefined
      const { OJP, ROZHODNUTI } = stored
        ? edited(stored, shown(sent), began && 'ROZHODNUTI' in began ? shown(began) : began)
        : sent
      nameMustFit('OJP', OJP, stored?.OJP)
      const product = { OJP, OJP_na: withoutMarks(OJP), ROZHODNUTI: ROZHODNUTI ?? undefined, last_update: new Date() }
      save(EagriPlantsProtections, _id, _id ? product : { ...product, created: new Date() })
    },
  }),

  removeUserPlantsProtection: removal('Orvana_UserPlantsProtections_Remove', EagriPlantsProtections),

  /** The id itself where there is no name, so that a record of a product that has gone still says something. */
  getName: method('Orvana_PlantsProtections_GetName', {
    args: [byId],
    ...reading,
    run: ({ _id }): string | undefined =>
      (_id ? EagriPlantsProtections.findOne(offered([_id]))?.OJP : undefined) ?? _id ?? undefined,
  }),

  getInfo: method('Orvana_PlantsProtections_GetInfo', {
    args: [byId],
    ...reading,
    on: 'server',
    gives: as<RestrictionItem[]>(),
  }),

  findById: method('Orvana_PlantsProtections_FindById', {
    args: [byId],
    ...reading,
    run: ({ _id }) => (_id ? EagriPlantsProtections.findOne(offered([_id])) : undefined),
  }),

  getSelectOptions: selectOptions('Orvana_PlantsProtections_GetSelectOptions'),
}
