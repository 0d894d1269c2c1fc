import { currentCaller, Failure, newId, t } from '../../../platform/data.ts'
import { answer, transact, unseal } from '../../../platform/server.ts'
import { BADGE, setBadge } from '../../data/portal/badges.ts'
import { type CompanyItem, UserCompaniesApi } from '../../data/portal/companiesApi.ts'
import { companiesOf, isEagriFilledIn, isUnchanged } from '../../data/portal/portalAccounts.ts'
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
type Listed = ReturnType<typeof listed>[number]

/** Who enters an account a second time, in the guide or after a lost answer, means the company that has it. */
const withAccount = (companies: readonly Listed[], { eagri }: CompanyItem) =>
  eagri?.username && eagri.subjectId
    ? companies.find(({ eagri: known }) => accountOf(known) === accountOf(eagri))
    : undefined
/** The portal takes names in small letters and in capitals. */
const accountOf = (eagri: CompanyItem['eagri']) =>
  `${eagri?.username?.trim().toLowerCase()} ${eagri?.subjectId?.trim()}`

answer(UserCompaniesApi.save, asked =>
  transact(() => {
    const companies = listed()
    const before = asked._id ? companies.find(({ _id }) => _id === asked._id) : withAccount(companies, asked)
    if (asked._id && !before && companies.length) throw new Failure(404, 'common.notFound')
    const holder = withAccount(companies, asked)
    if (holder && holder !== before && accountOf(before?.eagri) !== accountOf(asked.eagri))
      throw new Failure(409, t('eagri.portal.accountTaken', { name: holder.name || t('eagri.portal.unnamed') }))
    // the guide knows the account alone, and the company keeps its name
    const given = asked._id
      ? asked
      : { ...before, ...asked, eagri: asked.eagri && { ...before?.eagri, ...asked.eagri } }
    const savedCompanyId = before?._id ?? asked._id ?? newId()
    const typed = given.eagri?.password
    const password = isUnchanged(typed) ? before?.eagri?.password : typed
    const eagri = given.eagri ? { ...given.eagri, password } : before?.eagri
    const saved = { ...given, _id: savedCompanyId, eagri }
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
