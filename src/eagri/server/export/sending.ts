/*
 * Sends the caller's list to the portal and gives back what wasn't taken, with a reason for each.
 * The list is prepared afresh and compared with the versions that the caller saw, then split by
 * the company whose account reports it. The accounts are served one after another, so one may fail
 * while another succeeds. For each, the applications are recorded as told before the request, and
 * the records are adjusted after the answer. The counts over all accounts decide the final status.
 */
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { companyNumber } from '../../../core/data/companyLookup.ts'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { Failure, same, t, textTable } from '../../../platform/data.ts'
import { transact, turn } from '../../../platform/server.ts'
import { type Reported, reported } from '../../data/export/applications.ts'
import {
  ImporterApi,
  isOneYear,
  type PFExportError,
  type PFImportResult,
  type PFRefusal,
} from '../../data/export/importerApi.ts'
import { AppLogsModel } from '../../data/portal/appLogs.ts'
import type { CompanyItem } from '../../data/portal/companiesApi.ts'
import { companiesOf, companyOf, isEagriFilledIn } from '../../data/portal/portalAccounts.ts'
import { thePortal } from '../portal/connection.ts'
import type { ApplicationReport, ReportAnswer } from '../portal/portal.ts'
import { accountOf } from '../portal/update.ts'
import {
  expectTold,
  forgetTold,
  nameOfTold,
  noteTold,
  type ReportedApplication,
  toldAs,
} from './reportedApplications.ts'

const logged = textTable('eagri.export.log.', ['refused', 'taken', 'takenBack', 'unchanged'])
const note = (line: string, fault?: unknown) =>
  AppLogsModel.log(line, AppLogsModel.TYPE.EAGRI_IMPORT_EPH, undefined, fault)

interface Share {
  applications: Reported[]
  takenBack: ReportedApplication[]
}

/** Father and son may keep their books together here; each reports his own land, with his own account. */
function byCompany(
  applications: readonly Reported[],
  takenBack: readonly ReportedApplication[],
): Map<CompanyItem | undefined, Share> {
  const owner = ownerOfFarm()
  const companies = companiesOf(owner).filter(({ eagri }) => isEagriFilledIn(eagri))
  // This one isn't filtered by whether its account is filled in, so `send` checks every group
  // before anything goes out.
  const primary = companyOf(owner, undefined)
  const groups = new Map<CompanyItem | undefined, Share>()
  function shareOf(company: CompanyItem | undefined): Share {
    const share = groups.get(company) ?? { applications: [], takenBack: [] }
    groups.set(company, share)
    return share
  }
  for (const one of applications) {
    // An empty number matches no company, not even one without an id, and the application then
    // falls to the primary one.
    const number = companyNumber(one.field.land_area?.UZIVATEL?.IC ?? '')
    const company = companies.find(({ id }) => number && id && companyNumber(id) === number) ?? primary
    shareOf(company).applications.push(one)
  }
  // with the account that they were told with, whoever has the land now
  for (const one of takenBack)
    shareOf(companies.find(({ eagri }) => eagri?.subjectId === one.subject)).takenBack.push(one)
  return groups
}

/**
 * A `Failure` brings its own reason for the user. The details of any other error go to the console
 * only, and the user gets the general text.
 */
function reasonOf(error: unknown): string {
  if (error instanceof Failure) return t(error.reason || 'common.serverError')
  console.error('A report to the portal:', error)
  return t('common.serverError')
}

const nameOf = ({ field, application }: Reported) => `${field.name}, ${formatDateShort(application.date)}`

/** What stays here, and why; the log tells of it before the portal does of the rest. */
function leftBehind(errors: readonly PFExportError[], all: readonly Reported[]): PFRefusal[] {
  // Errors of the preparation count only when they are marked `left`, and their name serves as id
  // too. Rows with an error of their own are kept out of `sent`, so `noteAnswer` doesn't count
  // them a second time.
  const left = [
    ...errors.flatMap(({ name, error, left }) => (left ? { id: name, name, reason: error } : [])),
    ...all.flatMap(one => {
      const { error } = one.application
      return error ? { id: one.id, name: nameOf(one), reason: error } : []
    }),
  ]
  for (const { name, reason } of left) note(t('eagri.export.log.left', { name, reason }), reason)
  return left
}

/** The portal takes nothing back when it is only to add. */
function leftThere(takenBack: readonly ReportedApplication[]): PFRefusal[] {
  const way = t('packages.ui-vue-components.components.ImportPF.importType2')
  const reason = t('eagri.export.takenBack.left', { way })
  return takenBack.map(one => {
    const name = nameOfTold(one)
    note(logged('unchanged', { name, reason }), reason)
    return { id: one._id, name, reason }
  })
}

/** Writes down what the portal has said of each, and gives what it hasn't taken. */
function noteAnswer(applications: readonly Reported[], { refused, unchanged }: ReportAnswer): PFRefusal[] {
  const reasons = new Map(refused.map(({ id, reason }) => [id, reason]))
  const old = new Set(unchanged)
  const way = t('packages.ui-vue-components.components.ImportPF.importType2')
  // An application that is neither refused nor unchanged counts as taken: it is logged, but adds
  // nothing to the result.
  return applications.flatMap(one => {
    const { id } = one
    const name = nameOf(one)
    const reason = reasons.get(id) ?? (old.has(id) ? t('eagri.export.unchanged', { way }) : undefined)
    if (reason) note(logged(old.has(id) ? 'unchanged' : 'refused', { name, reason }), reason)
    else note(logged('taken', { name }))
    return reason ? { id, name, reason } : []
  })
}

/** Tells the portal of what the caller has put on his list and seen as these versions of rows. */
export async function send(type: number, seen: readonly string[]): Promise<PFImportResult> {
  // Prepared again here, because works may have changed since the caller looked at them.
  const { rows, errors, span, kept, takenBack: back } = await ImporterApi.PrepareEPH.call()
  // The prepared answer has only ids and names of these, so the full records are fetched again.
  // They keep their order by date, which the choice of `from` and `to` below relies on.
  const takenBack = toldAs(back.map(({ version }) => version))
  // The order counts as well: first the rows, then what is taken back, just as the caller was
  // given them.
  const versions = [...rows, ...back].map(({ version }) => version)
  if (!same(versions, seen)) return { error: t('eagri.export.changed') }
  if (type === 4 && !isOneYear(span))
    return { error: t('packages.ui-vue-components.components.ImportPF.onlyOneYearStatus') }

  const all = reported(rows)
  const sent = all.filter(({ application }) => !application.error)
  const companies = byCompany(sent, type > 1 ? takenBack : [])
  // All groups are checked before the first request, so a missing account can't stop the export
  // halfway.
  for (const company of companies.keys())
    if (!isEagriFilledIn(company?.eagri)) return { error: t('eagri.update.noAccount') }

  // what was begun is in the log, however it ends
  const missing = transact(() => {
    AppLogsModel.noteExportStart()
    return [...leftBehind(errors, all), ...(type > 1 ? [] : leftThere(takenBack))]
  })
  let [taken, added, lost] = [0, 0, '']
  for (const [company, { applications, takenBack }] of companies) {
    await turn()
    // Without a span the dates of what is taken back set the range: the first is the earliest and
    // the last the latest. A group exists only once something was put in it, so without
    // applications there is at least one such record.
    const [from, to] = [span?.from ?? takenBack[0]!.date, span?.to ?? takenBack.at(-1)!.date]
    const back = takenBack.map(({ application }) => application)
    const answer = await report(company, { type, from, to, applications, kept, takenBack: back })
    // A string is the reason why there was no answer. The whole share then counts as missing, and
    // the loop goes on with the next company.
    if (typeof answer === 'string') {
      lost = answer
      missing.push(...applications.map(one => ({ id: one.id, name: nameOf(one), reason: answer })))
      missing.push(...takenBack.map(one => ({ id: one._id, name: nameOfTold(one), reason: answer })))
      note(t('eagri.export.log.lost', { works: applications.length + takenBack.length, reason: answer }), answer)
    } else {
      added += answer.added
      const others = transact(() => {
        for (const one of takenBack) note(logged('takenBack', { name: nameOfTold(one) }))
        return noteAnswer(applications, answer)
      })
      // What is taken back counts as done too. With 5 applications, 2 taken back and 1 refused,
      // this adds 5 + 2 - 1 = 6.
      taken += applications.length + takenBack.length - others.length
      missing.push(...others)
    }
  }
  note(t('eagri.export.log.done', { taken, all: taken + missing.length, added }))
  // A lost connection is the error of the whole export only if nothing was taken. Otherwise the
  // lost ones are listed with the rest: '1' means that nothing is missing, '2' that a part was
  // taken and '0' that none was.
  if (lost && !taken) return { error: lost }
  return missing.length ? { CHYBNIK: missing, STATUS: taken ? '2' : '0' } : { STATUS: '1' }
}

/** The portal's answer, or why there is none. */
async function report(company: CompanyItem | undefined, told: ApplicationReport): Promise<ReportAnswer | string> {
  const account = accountOf(company?.eagri)
  // `first` holds only the applications that had no record before. If the account is refused, just
  // these are forgotten again, and what was told in earlier exports stays. After a general failure
  // or an unexpected error they stay as well, since the portal may have them.
  const first = expectTold(account.subjectId, told.applications)
  try {
    const answer = await thePortal().report(account, told)
    transact(() => noteTold(account.subjectId, told, answer, first))
    return answer
  } catch (error) {
    // an account that is refused has told nothing
    if (error instanceof Failure && error.error !== 'error.general') forgetTold(account.subjectId, first)
    return reasonOf(error)
  }
}
