import {
  Failure,
  latinise,
  newId,
  record,
  t,
  text,
  unchangedSince,
  userIsCompanyAdmin,
} from '../../../platform/data.ts'
import { isGlobalVersion } from '../../../core/data/instance.ts'
import { answer, atStart, transact, unseal } from '../../../platform/server.ts'
import { BADGE } from '../../data/portal/badges.ts'
import { type CompanyItem, UserCompaniesApi } from '../../data/portal/companiesApi.ts'
import { companiesOf, isEagriFilledIn, isUnchanged } from '../../data/portal/portalAccounts.ts'
import { companyNumber } from '../../../core/data/companyLookup.ts'
import { CompanySchema } from '../../../core/data/schemas/defs.ts'
import { Companies } from '../../../accounts/data/companies.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { type User, Users } from '../../../accounts/data/users.ts'
import { markAccount } from './markAccount.ts'

/** With the key itself: one that moves to another place of the document would be sealed twice. */
function opened(company: CompanyItem): CompanyItem {
  const { eagri } = company
  return eagri?.password ? { ...company, eagri: { ...eagri, password: unseal(eagri.password) } } : company
}

/** The farm's firms stand in its owner's profile, the primary one a second time; all administrators keep them. */
function store(companies: CompanyItem[], primary: string | undefined, owner = ownerOfFarm()): void {
  const { eagri, ...company } = opened(companies.find(({ _id }) => _id === primary) ?? {})
  Users.update(owner?._id, {
    $set: { 'profile.companies': companies.map(opened), 'profile.company': company, 'profile.eagri': eagri },
  })
}

/** Companies without an id come from before there was a list. */
const listed = (owner = ownerOfFarm()) =>
  companiesOf(owner).map(company => ({ ...company, _id: company._id ?? newId() }))

/** The portal takes names in small letters and in capitals. Nothing for an account that is not filled in. */
const accountOf = ({ eagri }: CompanyItem) =>
  eagri?.username && eagri.subjectId && `${eagri.username.trim().toLowerCase()} ${eagri.subjectId.trim()}`

const numberOf = ({ id }: CompanyItem) => (id && (companyNumber(id) ?? id)) || undefined

const plain = (value: unknown) => (typeof value === 'string' ? latinise(value.trim()) : '')
/** What one of them doesn't say speaks against nothing. */
const agree = (one: unknown, other: unknown) => !plain(one) || !plain(other) || plain(one) === plain(other)

const DETAILS = ['vat', 'street', 'city', 'zip', 'web', 'accountNumber', 'note'] as const

/**
 * Father and son often farm under one name. Without a number only the portal tells them apart: by the subject, since one
 * user may act for several. The guide knows the portal's account alone.
 */
function isSameFirm(known: CompanyItem, asked: CompanyItem): boolean {
  if (!agree(known.name, asked.name)) return false
  const numbers = [numberOf(known), numberOf(asked)]
  if (numbers[0] && numbers[1]) return numbers[0] === numbers[1]
  for (const key of ['subjectId', 'username'] as const) {
    const [one, other] = [plain(known.eagri?.[key]), plain(asked.eagri?.[key])]
    if (one && other) return one === other
  }
  const hasAccount = [known, asked].some(({ eagri }) => eagri?.username || eagri?.subjectId)
  if (hasAccount || numbers[0] || numbers[1] || plain(known.name) !== plain(asked.name)) return false
  return DETAILS.every(key => plain(known[key]) === plain(asked[key]))
}

/** A firm that comes without an id may be listed already: after a lost answer, or with a mistake mended, it is entered again. */
function enteredBefore(companies: readonly CompanyItem[], asked: CompanyItem): CompanyItem | undefined {
  const same = companies.filter(known => isSameFirm(known, asked))
  const account = accountOf(asked)
  return same.find(known => account && accountOf(known) === account) ?? same[0]
}

/** In the register's eight digits; many leave the zeros at its beginning out. One that stood before stays as it is. */
function registered(typed: string | undefined, before: string | undefined): string | undefined {
  if (!typed?.trim() || typed === before || isGlobalVersion()) return typed
  const number = companyNumber(typed)
  if (!number) throw new Failure(400, 'eagri.portal.wrongNumber')
  return number
}

const line = (label: string) => text().max(500).optional().label(label)
/** Drawing a sheet takes the longer the longer its lines are, and a text without end would take all memory. */
const Printed = record({
  name: line('packages.ui-vue-components.components.CompaniesCRUDTable.headers.company'),
  id: line('packages.ui-vue-components.components.CompaniesCRUDTable.headers.cid'),
  vat: line('eagri.portal.vat'),
  street: line('eagri.portal.street'),
  city: line('eagri.portal.city'),
  zip: line('eagri.portal.zip'),
})

/** What was stored before there was a limit stays. */
function mustFitOnPaper(asked: CompanyItem, before: CompanyItem = {}): void {
  const printed = Object.keys(Printed.fields) as (keyof typeof Printed.fields)[]
  Printed.clean(Object.fromEntries(printed.filter(key => asked[key] !== before[key]).map(key => [key, asked[key]])))
}

const filledIn = <T extends object>(given: T) =>
  Object.fromEntries(Object.entries(given).filter(([, value]) => value !== null)) as T

/** Null empties a field, and what is absent stays. */
function changed(company: CompanyItem | undefined, { eagri, ...given }: CompanyItem): CompanyItem {
  const account = eagri && filledIn({ ...company?.eagri, ...eagri })
  return { ...filledIn({ ...company, ...given }), ...(account && { eagri: account }) }
}

const byPath = ({ eagri = {}, ...company }: CompanyItem) => ({
  ...company,
  ...Object.fromEntries(Object.entries(eagri).map(([name, value]) => [`eagri.${name}`, value])),
})

/** Of the key the browser knows only whether there is one. */
function mustBeAsKnown(company: CompanyItem, wanted: CompanyItem, known: Record<string, unknown>): void {
  const { 'eagri.password': _, ...before } = known
  unchangedSince({ _id: '', ...byPath(company) }, before, byPath(wanted))
}

/** The listed firm that is to be changed; none where a new one is entered. */
function changedOne(companies: readonly CompanyItem[], asked: CompanyItem): CompanyItem | undefined {
  if (!asked._id) return enteredBefore(companies, asked)
  const listed = companies.find(({ _id }) => _id === asked._id)
  if (!listed && companies.length) throw new Failure(404, 'common.notFound')
  return listed
}

/** The firm that has the account, or the number, already that another one is to get. */
function holderOf(
  idOf: typeof accountOf | typeof numberOf,
  companies: readonly CompanyItem[],
  asked: CompanyItem,
  before: CompanyItem = {},
): CompanyItem | undefined {
  const id = idOf(asked)
  return id && id !== idOf(before) ? companies.find(company => idOf(company) === id) : undefined
}

/** Refuses a new firm that nothing names, and an account or a number that is another firm's. */
function mustBeDistinct(companies: readonly CompanyItem[], asked: CompanyItem, before: CompanyItem | undefined): void {
  // the guide begins with the portal's account alone
  const isNamed = plain(asked.name) || numberOf(asked) || plain(asked.eagri?.username)
  if (!before && !isNamed) throw new Failure(400, 'eagri.portal.nameless')
  const nameOf = (company: CompanyItem) => company.name || t('eagri.portal.unnamed')
  const withAccount = holderOf(accountOf, companies, asked, before)
  if (withAccount) throw new Failure(409, t('eagri.portal.accountTaken', { name: nameOf(withAccount) }))
  const withNumber = holderOf(numberOf, companies, asked, before)
  if (withNumber) throw new Failure(409, t('eagri.portal.numberTaken', { name: nameOf(withNumber) }))
}

/** The firm as it is stored: with its key, where the browser has sent only the sign that there is one. */
function savedAs(asked: CompanyItem, before: CompanyItem | undefined): CompanyItem & { _id: string } {
  const { eagri, ...company } = changed(before, asked)
  const account = eagri && isUnchanged(eagri.password) ? { ...eagri, password: before?.eagri?.password } : eagri
  const _id = before?._id ?? asked._id ?? newId()
  return { ...company, ...(account && { eagri: account }), id: registered(company.id, before?.id), _id }
}

answer(UserCompaniesApi.save, ({ before: known, ...given }) =>
  transact(() => {
    const asked = CompanySchema.clean(given, { clearing: true })
    const companies = listed()
    const before = changedOne(companies, asked)
    if (before && known) mustBeAsKnown(before, asked, known)
    mustFitOnPaper(asked, before)
    mustBeDistinct(companies, changed(before, asked), before)

    const saved = savedAs(asked, before)
    const all = before ? companies.map(company => (company === before ? saved : company)) : [...companies, saved]
    store(all, ownerOfFarm()?.profile?.company?._id ?? all[0]!._id)
    if (isEagriFilledIn(saved.eagri)) markAccount(BADGE.EAGRI_CREDENTIALS)
    return { savedCompanyId: saved._id, companies: companiesOf(ownerOfFarm()) }
  }),
)

answer(UserCompaniesApi.remove, ({ _id }) =>
  transact(() => {
    const primary = ownerOfFarm()?.profile?.company?._id
    if (_id === primary) throw new Failure(409, 'eagri.portal.primaryStays')
    const companies = listed()
    const others = companies.filter(company => company._id !== _id)
    if (others.length === companies.length) throw new Failure(404, 'common.notFound')
    store(others, primary)
    return companiesOf(ownerOfFarm())
  }),
)

answer(UserCompaniesApi.setPrimary, id =>
  transact(() => {
    const companies = listed()
    if (!companies.some(({ _id }) => _id === id)) throw new Failure(404, 'common.notFound')
    store(companies, id)
  }),
)

/**
 * Administrators used to keep firms of their own, which no book or export of the farm knew. Whoever has founded another
 * farm may have them from there, and keeps them.
 */
export function gatherFirms(): void {
  for (const { _id: companyId, user_id } of Companies.find({}, { fields: { user_id: 1 } }).fetch()) {
    const owner = Users.findOne(user_id)
    if (!owner) continue
    for (const person of Users.find({
      companyId,
      deleted: null,
      _id: { $ne: owner._id },
      'profile.company': { $exists: true },
    }).fetch())
      if (userIsCompanyAdmin(person) && !Companies.findOne({ user_id: person._id })) takeOver(owner._id, person)
  }
}

/** What the farm knows of its firm holds; the account that land was loaded with may be the other one's alone. */
function completed(known: CompanyItem, { eagri, ...firm }: CompanyItem): CompanyItem {
  const told = Object.fromEntries(Object.entries(known).filter(([, value]) => value))
  const account = isEagriFilledIn(eagri) && !isEagriFilledIn(known.eagri) ? eagri : (known.eagri ?? eagri)
  return { ...firm, ...told, _id: known._id, ...(account && { eagri: account }) }
}

function takeOver(ownerId: string, person: User): void {
  const owner = Users.findOne(ownerId)
  const all: CompanyItem[] = listed(owner)
  for (const firm of companiesOf(person)) {
    const known = enteredBefore(all, firm)
    if (known) all[all.indexOf(known)] = completed(known, firm)
    // the guide has left accounts without a name
    else if (firm.name || firm.id || firm.eagri?.username) all.push({ ...firm, _id: firm._id ?? newId() })
  }
  transact(() => {
    if (all.length) store(all, owner?.profile?.company?._id ?? all[0]?._id, owner)
    Users.update(person._id, { $unset: { 'profile.companies': 1, 'profile.company': 1, 'profile.eagri': 1 } })
  })
}
atStart(gatherFirms)
