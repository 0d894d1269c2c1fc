import { Users } from '../../accounts/data/users.ts'
import { type Failure } from '../../platform/data.ts'
import { machineName } from '../data/machines.ts'
import { MImplements } from '../data/implements.ts'

export interface Pagination {
  page: number
  itemsPerPage: number
  sortBy: string[]
  sortDesc: boolean[]
}

/** The state of a table whose pages the server cuts. */
export const pagedState = <Item>(sortedBy: string, itemsPerPage: number) => ({
  loading: false,
  items: [] as Item[],
  totalItems: 0,
  sortBy: [sortedBy],
  sortDesc: [true],
  page: 1,
  itemsPerPage,
  showArchived: false,
  /** Why the page has not come. */
  failure: undefined as Failure | undefined,
})

export const pagination = ({ sortBy, sortDesc, page, itemsPerPage }: Pagination): Pagination => ({
  sortBy,
  sortDesc,
  page,
  itemsPerPage,
})

/** Names for the ids that such tables hold, of what this device knows. */
export const nameGetters = {
  machineNameById: () => (id?: string) => machineName(id),
  userNameById: () => (id?: string) => Users.findOne(id)?.profile?.name,
  implementNameById: () => (id?: string) => MImplements.findOne(id)?.name,
}
