import { currentCaller, date, flag, list, number, record, text, whole } from '../../../platform/data.ts'

/** Newest first: ten seasons ahead, and back to seven before this year. */
function allowedSeasons() {
  const newest = new Date().getFullYear() + 10
  return Array.from({ length: 18 }, (_, i) => ({ label: String(newest - i), value: newest - i }))
}

const hidden = { hidden: true } as const

/** Fields and field builders that the records of all areas share. */
export const SchemaDefs = {
  /** What a document owned by a farm carries. Without `archived` it is alive. */
  base: () => ({
    _id: text().optional().hint(hidden),
    user_id: text()
      .onInsert(() => currentCaller().userId)
      .hint(hidden),
    company_id: text()
      .optional()
      .onInsert(() => currentCaller().user?.companyId ?? undefined)
      .hint(hidden),
    created: date().onInsert(() => new Date()),
    updated: date()
      .optional()
      .onSave(() => new Date()),
    archived: date().optional().default(null).hint(hidden),
  }),

  fields: {
    year: () =>
      number()
        .default(() => new Date().getFullYear())
        .hint({ kind: 'select', class: 'year-select', firstOption: false, options: allowedSeasons }),
    date: (label: string) =>
      date()
        .default(() => new Date())
        .label(label),
    number: (label: string) => whole().min(0).max(100).default(100).label(label),
    /** Its default lies below the least value, so one must be entered. */
    decimal: (label: string) => number().min(0.01).default(0).label(label),
    string: (label: string) => text().label(label),
  },
}

/** The year of a season, as calendars have it. */
export const season = () => whole().min(0).max(9999)

/** What somebody ticks in a list, maybe on all of its pages: each field of a farm, or thousands of works. */
export const MOST_CHOSEN = 10_000
export const chosen = () => list(text()).max(MOST_CHOSEN)

/** Stores, refuelling, attachments: every document that a company owns. */
export const GeneralSchema = record(SchemaDefs.base())
export const BaseSchema = GeneralSchema

/** What a list asks for: pages start at 1, and 0 entries on a page are all of them. */
export const PaginationSchema = record({
  page: whole().min(1).default(1),
  itemsPerPage: whole().min(0).max(10_000).default(0),
  sortBy: list(text().max(100)).max(5).optional(),
  sortDesc: list(flag()).max(5).optional(),
})

/** The farm's account at the agriculture ministry's portal. */
export const EagriSchema = record({
  username: text().optional(),
  password: text().optional().secret(),
  subjectId: text().optional(),
  recoverFrom: number().optional(),
  avoidSyncFields: flag().optional(),
  avoidSyncCrops: flag().optional(),
  eagriUserId: text().optional(),
})

export const CompanySchema = record({
  _id: text().optional(),
  name: text().optional(),
  id: text().optional(),
  vat: text().optional(),
  is_vat_payer: flag().optional(),
  street: text().optional(),
  city: text().optional(),
  zip: text().optional(),
  web: text().optional(),
  accountNumber: text().optional(),
  note: text().optional(),
  eagri: EagriSchema.optional(),
})

/** Two alternatives: a registry record is valid on a day when it began by then and has not ended before. */
export function getValidityQuery$or(day: Date | string) {
  return [
    { PLATNOSTOD: { $lte: day }, PLATNOSTDO: null },
    { PLATNOSTOD: { $lte: day }, PLATNOSTDO: { $gte: day } },
  ]
}
