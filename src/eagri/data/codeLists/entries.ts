import {
  as,
  currentCaller,
  Failure,
  refusal,
  free,
  list,
  method,
  type Modifier,
  ownedWhere,
  record,
  type Selector,
  t,
  text,
  Users,
  withoutMarks,
} from '../../../platform/data.ts'

// Each register holds the state's entries, which everybody shares, beside those that farms have added for themselves.

/** Without diacritics, in the letters' own case: what the register keeps beside each name for searching. */
export const plain = withoutMarks

/** "Pšenice ozimá" as "pseniceozima". */
export const codeOf = (name: string): string =>
  withoutMarks(name.trim())
    .toLowerCase()
    .replace(/[^a-z0-9]/g, '')

/** What the caller's farm may choose from. By its id an entry is found also when it is offered no more. */
export const offered = (ids?: readonly string[] | null): Selector =>
  ownedWhere(ids?.length ? { _id: { $in: [...ids] } } : { archived: null }, true)

/**
 * The entry itself, if it is the caller's own: colleagues see it, and leave it as it is. What somebody has added who
 * has left the farm since is for those who are still there.
 */
export function ownEntry(_id: string): Selector {
  const { userId, user } = currentCaller()
  const company_id = user?.companyId
  const former = company_id
    ? Users.find({ companyId: company_id, deleted: { $ne: null } }).map(({ _id: id }) => id)
    : []
  const others = former.length ? [{ company_id, user_id: { $in: former } }] : []
  return { _id, archived: null, $or: [{ user_id: userId ?? { $in: [] } }, ...others] }
}

/** Spaces alone are no name. */
export const SOMETHING = /\S/

const LONGEST_NAME = 200
/** Lists and record books have room for so much. What is stored under a longer name keeps it. */
export function nameMustFit(field: string, name: string, stored?: string): void {
  if (name === stored || name.length <= LONGEST_NAME) return
  throw refusedAt(field, t('eagri.codeLists.nameTooLong', { most: LONGEST_NAME }))
}

interface Entries {
  insert(entry: never): string
  update(asked: Selector, change: Modifier): number
}

/** What the changed fields of a form were when somebody began to edit them, by dotted paths. */
export const beforeField = () => free().optional()
/** The stored entry that is to be changed. */
export function mustFind<E>(entries: { findOne(asked: Selector): E | undefined }, asked: Selector): E {
  const entry = entries.findOne(asked)
  if (!entry) throw new Failure(404, 'common.notFound')
  return entry
}

/** Told at the field of the form that it is about. */
export const refusedAt = (name: string, reason: string): Failure =>
  new Failure(400, reason, [{ name, type: 'refused', message: reason }])

/** Adds an entry for the caller, or changes the one of this id; `which` says which he may change. */
export function save(entries: Entries, _id: string | null | undefined, values: object, which = ownEntry): void {
  if (_id) {
    if (!entries.update(which(_id), { $set: { ...values } })) throw new Failure(404, 'common.notFound')
    return
  }
  const { userId, user } = currentCaller()
  entries.insert({ ...values, user_id: userId, company_id: user?.companyId } as never)
}

/**
 * Offers an entry no more; one that is gone, or not for the caller to remove, is said to be missing. It stays for what
 * names it: record books compute the nutrients of past years from it.
 */
function take(entries: Pick<Entries, 'update'>, _id: string): void {
  if (!entries.update(ownEntry(_id), { $set: { archived: new Date() } })) throw new Failure(404, 'common.notFound')
}

const onlyThese = () => record({ list: list(text()).optional() })

export interface Option {
  text: string
  value: string
}

/** What a register offers to choose from: all of it, or these. */
export const selectOptions = (name: string) =>
  method(name, { args: [onlyThese()], may: 'signedIn', clean: true, on: 'server', gives: as<Option[]>() })

/** Takes an entry that the farm has added off the register. */
export const removal = (name: string, entries: Pick<Entries, 'update'>) =>
  method(name, {
    args: [record({ _id: text().optional() })],
    may: 'enumerations.edit',
    refused: EntryRefusals.remove,
    run({ _id }): void {
      if (_id) take(entries, _id)
    },
  })

export const EntryRefusals = {
  crop: refusal('you_need_to_for_this_action', 'usercrops.edit.unauthorized'),
  product: refusal('you_need_to_for_this_action', 'machines.edit.unauthorized'),
  remove: refusal('you_need_to_for_this_action'),
  search: refusal('you_need_to_login_or_register_to_search', 'search.unauthorized'),
  cultures: refusal('you_need_to_login_or_be_invited_to_post_new_stories'),
  districts: refusal('eagri.codeLists.signIn', 'rentals.cadastral_areas.unauthorized'),
}
