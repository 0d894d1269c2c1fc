import { pageOptions } from '../../core/data/listRequest.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  currentCaller,
  date,
  type Doc,
  type DocumentOf,
  EDIT,
  Failure,
  flag,
  free,
  method,
  owned,
  ownedWhere,
  publication,
  record,
  t,
  text,
  userIsInRoleOrIsCompanyAdmin,
  whole,
} from '../../platform/data.ts'

/** A named snapshot of one list's filters, or a named layout of one table. Everybody of the farm uses them. */
export const FilterSetsSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  created: date().optional(),
  updated: date().optional(),
  active: flag().optional(),
  title: text().optional(),
  /** The list, report or table that the set belongs to. */
  type: text().optional(),
  sub_type: text().optional(),
  /** A large farm may have chosen each of its fields. */
  filters: free(30_000).optional(),
  table_settings: free<{ headers?: { sortableId: number }[] }>(10_000).optional(),
  deleted: flag().optional(),
})

const given = FilterSetsSchema.pick('_id', 'title', 'type', 'sub_type', 'active', 'filters', 'table_settings')
const asked = PaginationSchema.extend({ ...FilterSetsSchema.pick('type').fields, page: whole().min(0).default(0) })
export type GivenFilterSet = Doc<typeof given>
type Asked = Doc<typeof asked>

export const FilterSets = collection('Orvana.FilterSets', FilterSetsSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** The caller's and his farm's sets, a page of them. */
    findByFilters({ type, ...page }: Asked) {
      return this.find(ownedWhere({ deleted: { $in: [null, false] }, ...(type && { type }) }), pageOptions(page))
    },
    /** What a picker of this type offers, the oldest first. */
    ofType(type: string) {
      return this.find({ type, deleted: { $in: [null, false] } }, { sort: { created: 1 } })
    },
  },
})
export type FilterSet = DocumentOf<typeof FilterSets>

export const createFilterSets = (values: Partial<GivenFilterSet> = {}) => ({
  title: values.title ?? '',
  type: values.type || '',
  filters: values.filters || {},
})

const CHANGING = Object.values(EDIT).filter(role => role !== EDIT.ACTIVITIES_OWNER_EDIT)

/** Colleagues rely on the farm's sets: whoever may only look, or write down his own work, changes no others than his. */
export function changeable(id: string): ReturnType<typeof owned> {
  const set = FilterSets.findOne(owned(id))
  if (set && set.user_id !== currentCaller().userId && !CHANGING.some(userIsInRoleOrIsCompanyAdmin))
    throw new Failure(601, 'packages.ui-vue-components.components.VOrvFiltersSets.notYours')
  return owned(id)
}

const onlyId = { args: [FilterSetsSchema.pick('_id')], may: 'signedIn' } as const

export const FilterSetsApi = {
  PUB: { ALL: publication('Orvana.FilterSets', { may: 'signedIn' }) },
  createOrUpdateFilterSet: method('Orvana_FilterSets_SubmitFilterSet', {
    args: [given],
    may: 'signedIn',
    refused() {
      throw new Failure('FilterSets.edit.unauthorized', t('you_need_to_login'))
    },
    on: 'server',
    gives: as<Partial<FilterSet>>(),
  }),
  findByFilters: method('Orvana_FilterSets_FindByFilters', {
    args: [asked],
    may: 'signedIn',
    clean: true,
    on: 'server',
    gives: as<{ items: FilterSet[]; totalItems: number }>(),
  }),
  findById: method('Orvana_FilterSets_FindById', { ...onlyId, on: 'server', gives: as<FilterSet | undefined>() }),
  removeFilterSet: method('Orvana_FilterSets_RemoveFilterSet', {
    ...onlyId,
    clean: true,
    refused() {
      throw new Failure('filtersets.delete.unauthorized', t('you_need_to_login_or_register_to_delete_filter_sets'))
    },
    run({ _id }) {
      if (_id) FilterSets.remove(changeable(_id))
    },
  }),
}
