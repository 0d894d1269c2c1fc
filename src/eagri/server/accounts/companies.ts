import { currentCaller, Failure, latinise, newId, t } from '../../../platform/data.ts'
import { isGlobalVersion } from '../../../core/data/instance.ts'
import { answer, transact, unseal } from '../../../platform/server.ts'
import { BADGE, setBadge } from '../../data/portal/badges.ts'
import { type CompanyItem, UserCompaniesApi } from '../../data/portal/companiesApi.ts'
import { companiesOf, isEagriFilledIn, isUnchanged } from '../../data/portal/portalAccounts.ts'
import { companyNumber } from '../../../core/data/companyLookup.ts'
import { Users } from '../../../accounts/data/users.ts'

const me = () => Users.findOne(currentCaller().userId)

/** With the key itself: one that moves to another place of the document would be sealed twice. */
function opened(company: CompanyItem): CompanyItem {
  const { eagri } = company
  return eagri?.password ? { ...company, eagri: { ...eagri, password: unseal(eagri.password) } } : company
}

/** The list as it was, but for the companies that the work changes; the primary one is kept a second time. */
function store(companies: CompanyItem[], primary: string | undefined): void {
  const { eagri, ...company } = opened(companies.find(({ _id }) => _id === primary) ?? {})
  Users.update(currentCaller().userId, {
    $set: { 'profile.companies': companies.map(opened), 'profile.company': company, 'profile.eagri': eagri },
  })
}

/** Companies without an id come from before there was a list. */
const listed = () => companiesOf(me()).map(company => ({ ...company, _id: company._id ?? newId() }))

/** The portal takes names in small letters and in capitals. Nothing for an account that is not filled in. */
const accountOf = ({ eagri }: CompanyItem) =>
  eagri?.username && eagri.subjectId && `${eagri.username.trim().toLowerCase()} ${eagri.subjectId.trim()}`

const numberOf = ({ id }: CompanyItem) => (id && (companyNumber(id) ?? id)) || undefined
const nameOf = ({ name }: CompanyItem) => (name && latinise(name.trim())) || undefined

/** An account in the hands of another firm doesn't make it that firm. */
function hasItsAccount(known: CompanyItem, asked: CompanyItem): boolean {
  const account = accountOf(asked)
  if (!account || account !== accountOf(known)) return false
  if (numberOf(asked) && numberOf(known)) return numberOf(asked) === numberOf(known)
  return !nameOf(asked) || !nameOf(known) || nameOf(asked) === nameOf(known)
}

/** By its name and number, whichever account it has now. The guide knows neither, and what stays there is the subject. */
function isSameFirm(known: CompanyItem, asked: CompanyItem): boolean {
  if (nameOf(asked)) return nameOf(asked) === nameOf(known) && numberOf(asked) === numberOf(known)
  const subject = asked.eagri?.subjectId?.trim()
  return !numberOf(asked) && !!subject && subject === known.eagri?.subjectId?.trim()
}

/** A firm that comes without an id may be listed already: after a lost answer, or with a mistake mended, it is entered again. */
const enteredBefore = (companies: readonly CompanyItem[], asked: CompanyItem) =>
  companies.find(known => hasItsAccount(known, asked)) ?? companies.find(known => isSameFirm(known, asked))

/** In the register's eight digits; many leave the zeros at its beginning out. One that stood before stays as it is. */
function registered(typed: string | undefined, before: string | undefined): string | undefined {
  if (!typed?.trim() || typed === before || isGlobalVersion()) return typed
  const number = companyNumber(typed)
  if (!number) throw new Failure(400, 'eagri.portal.wrongNumber')
  return number
}

answer(UserCompaniesApi.save, asked =>
  transact(() => {
    const companies = listed()
    const before = asked._id ? companies.find(({ _id }) => _id === asked._id) : enteredBefore(companies, asked)
    if (asked._id && !before && companies.length) throw new Failure(404, 'common.notFound')
    const account = accountOf(asked)
    const holder = account && account !== accountOf(before ?? {}) && companies.find(one => accountOf(one) === account)
    if (holder)
      throw new Failure(409, t('eagri.portal.accountTaken', { name: holder.name || t('eagri.portal.unnamed') }))
    // the guide knows the account alone, and the company keeps its name
    const given = asked._id
      ? asked
      : { ...before, ...asked, eagri: asked.eagri && { ...before?.eagri, ...asked.eagri } }
    const savedCompanyId = before?._id ?? asked._id ?? newId()
    const typed = given.eagri?.password
    const password = isUnchanged(typed) ? before?.eagri?.password : typed
    const eagri = given.eagri ? { ...given.eagri, password } : before?.eagri
    const saved = { ...given, id: registered(given.id, before?.id), _id: savedCompanyId, eagri }
    const all = before ? companies.map(company => (company === before ? saved : company)) : [...companies, saved]
    store(all, me()?.profile?.company?._id ?? (before ? companies[0]?._id : all[0]?._id))
    if (isEagriFilledIn(saved.eagri)) setBadge(currentCaller().userId, BADGE.EAGRI_CREDENTIALS)
    return { savedCompanyId, companies: companiesOf(me()) }
  }),
)

answer(UserCompaniesApi.remove, ({ _id }) =>
  transact(() => {
    const primary = me()?.profile?.company?._id
    if (_id === primary) throw new Failure(409, 'eagri.portal.primaryStays')
    store(
      listed().filter(company => company._id !== _id),
      primary,
    )
    return companiesOf(me())
  }),
)

answer(UserCompaniesApi.setPrimary, id =>
  transact(() => {
    const companies = listed()
    if (!companies.some(({ _id }) => _id === id)) throw new Failure(404, 'common.notFound')
    store(companies, id)
  }),
)
