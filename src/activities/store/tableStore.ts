import type { Module } from 'vuex'

export interface Pagination {
  /** From 1. */
  page: number
  /** 0 stands for all. */
  itemsPerPage: number
  sortBy: string[]
  sortDesc: boolean[]
  /** In all, once the server has told it. */
  totalItems?: number
}

const KEPT = 'orvana.worksTable'
/** What this tab was sorted by and where in it somebody was, which a reload is not to lose. */
function kept(): Partial<Pagination> {
  try {
    return JSON.parse(sessionStorage.getItem(KEPT) ?? '{}') as Partial<Pagination>
  } catch {
    return {}
  }
}
function keep({ totalItems: _, ...pagination }: Pagination): void {
  try {
    sessionStorage.setItem(KEPT, JSON.stringify(pagination))
  } catch {
    // a browser that stores nothing still sorts
  }
}

const state = () => ({
  pagination: { page: 1, itemsPerPage: 10, sortBy: ['from_date'], sortDesc: [true], ...kept() },
})
export type TableState = ReturnType<typeof state>

export const tableMutationTypes = {
  SET_PAGE_COUNT: 'setPageCount',
  SET_PAGE: 'setPage',
  SET_PAGINATION: 'setPagination',
} as const

const pages = ({ totalItems = 0, itemsPerPage }: Pagination) =>
  itemsPerPage > 0 ? Math.ceil(totalItems / itemsPerPage) : 0
const within = (page: number, pagination: Pagination) => Math.max(1, Math.min(page, pages(pagination)))

const set = (to: TableState, change: Partial<Pagination>) => {
  to.pagination = { ...to.pagination, ...change }
  keep(to.pagination)
}

/** Where in the table of works somebody is; he finds it so when he comes back to the page. */
const tableStore = {
  namespaced: true,
  state,
  getters: {
    pageCount: from => pages(from.pagination),
    itemsPerPage: from => from.pagination.itemsPerPage,
    pagination: from => from.pagination,
    page: from => from.pagination.page,
  },
  mutations: {
    /** How many works there are; whoever stands behind the last page goes to it. */
    [tableMutationTypes.SET_PAGE_COUNT](to, totalItems: number) {
      const pagination = { ...to.pagination, totalItems }
      set(to, { totalItems, page: within(pagination.page, pagination) })
    },
    [tableMutationTypes.SET_PAGE]: (to, page: number) => set(to, { page: within(page, to.pagination) }),
    [tableMutationTypes.SET_PAGINATION]: (to, pagination: Partial<Pagination>) => set(to, pagination),
  },
} satisfies Module<TableState, unknown>
export default tableStore
