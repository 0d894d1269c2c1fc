import {
  currentCaller,
  Failure,
  list,
  type Modifier,
  ownedWhere,
  record,
  type Selector,
  t,
  text,
  withoutMarks,
} from '../../../platform/data.ts'

// Each register holds the state's entries, which everybody shares, beside those that farms have added for themselves.

/** Without diacritics, in the letters' own case: what the register keeps beside each name for searching. */
export const plain = withoutMarks

/** "Pšenice ozimá" as "pseniceozima". */
export const codeOf = (name: string): string =>
  plain(name.trim())
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')

/** What the caller's farm may choose from; of these ids alone, if any are given. */
export const offered = (ids?: readonly string[] | null): Selector =>
  ownedWhere(ids?.length ? { _id: { $in: [...ids] } } : {}, true)

/** The entry itself, if it is the caller's own: colleagues see it, and leave it as it is. */
export const written = (_id: string): Selector => ({ _id, user_id: currentCaller().userId ?? { $in: [] } })

interface Entries {
  insert(entry: never): string
  update(asked: Selector, change: Modifier): number
}

/** Adds an entry for the caller, or changes the one of this id; `which` says which he may change. */
export function save(entries: Entries, _id: string | null | undefined, values: object, which = written): void {
  if (_id) {
    if (!entries.update(which(_id), { $set: { ...values } })) throw new Failure(404, 'common.notFound')
    return
  }
  const { userId, user } = currentCaller()
  entries.insert({ ...values, user_id: userId, company_id: user?.companyId } as never)
}

/** Takes an entry out; one that is gone, or not for the caller to remove, is said to be missing. */
export function take(entries: { remove(asked: Selector): number }, _id: string, which = written): void {
  if (!entries.remove(which(_id))) throw new Failure(404, 'common.notFound')
}

export const onlyThese = () => record({ list: list(text()).optional() })

export interface Option {
  text: string
  value: string
}

const refusal = (code: string | number, key: string) => (): never => {
  throw new Failure(code, t(key))
}

export const EntryRefusals = {
  crop: refusal('usercrops.edit.unauthorized', 'you_need_to_for_this_action'),
  product: refusal('machines.edit.unauthorized', 'you_need_to_for_this_action'),
  remove: refusal(601, 'you_need_to_for_this_action'),
  search: refusal('search.unauthorized', 'you_need_to_login_or_register_to_search'),
  cultures: refusal(601, 'you_need_to_login_or_be_invited_to_post_new_stories'),
  districts: refusal('rentals.cadastral_areas.unauthorized', 'eagri.codeLists.signIn'),
}
