import { Activities, type Activity } from '../../../activities/data/activities.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { collection, date, type DocumentOf, owned, ownedWhere, record, text } from '../../../platform/data.ts'
import { transact } from '../../../platform/server.ts'
import type { Reported } from '../../data/export/applications.ts'
import { companiesOf, isEagriFilledIn } from '../../data/portal/portalAccounts.ts'
import type { ApplicationReport, ReportAnswer } from '../portal/portal.ts'
import { familiesIn } from './merges.ts'

/** What the portal has of the farm: a work that was deleted can't be asked for its land and day any more. */
const ToldApplications = collection(
  'Orvana.EagriToldApplications',
  record({
    ...SchemaDefs.base(),
    /** Of the account that it was told with. */
    subject: text(),
    application: text(),
    work: text(),
    field: text(),
    field_name: text().optional(),
    date: date(),
  }),
  { grows: true, indexes: ['subject'] },
)
export type ReportedApplication = Readonly<DocumentOf<typeof ToldApplications>>

export const nameOfTold = ({ field_name = '', date }: Pick<ReportedApplication, 'field_name' | 'date'>) =>
  `${field_name}, ${formatDateShort(date)}`

const toldBy = (subjects: readonly string[]) => ToldApplications.find(ownedWhere({ subject: { $in: [...subjects] } }))

const liesOn = ({ land_areas = [] }: Readonly<Activity>, field: string) =>
  land_areas.some(({ land_area_id }) => land_area_id === field)

/**
 * What the portal has and no work stands behind: it was archived or deleted, or is among the `listed` and was taken off
 * that field. What counts in another work now is replaced with that one.
 */
export function withoutWork(listed: readonly Readonly<Activity>[]): ReportedApplication[] {
  const accounts = companiesOf(ownerOfFarm()).filter(({ eagri }) => isEagriFilledIn(eagri))
  const told = toldBy(accounts.map(({ eagri }) => eagri!.subjectId!)).frozen()
  // colleagues' works too: one that the caller may not see is not gone
  const works = new Map(
    Activities.find(owned([...new Set(told.map(({ work }) => work))]))
      .frozen()
      .map((work): [string, Readonly<Activity>] => [work._id, work]),
  )
  const isListed = new Set(listed.map(({ _id }) => _id))
  let familyOf: ReturnType<typeof familiesIn> | undefined
  const isIdle = ({ work: id, field }: ReportedApplication): boolean => {
    const work = works.get(id)
    if (!work) return true
    if (!work.archived) return isListed.has(id) && !liesOn(work, field)
    familyOf ??= familiesIn(ownedWhere, works)
    const live = familyOf(work).filter(({ archived }) => !archived)
    return !live.length || (live.some(({ _id }) => isListed.has(_id)) && !live.some(one => liesOn(one, field)))
  }
  return told.filter(isIdle).sort((one, other) => one.date.getTime() - other.date.getTime())
}

/** Those with these ids, in this order. */
export function toldAs(ids: readonly string[]): ReportedApplication[] {
  const told = new Map(ToldApplications.find(owned(ids)).map(each => [each._id, each]))
  return ids.flatMap(id => told.get(id) ?? [])
}

/** Before they are sent: of what a broken link has lost nobody knows whether it arrived. Gives the first-time ones. */
export function expectTold(subject: string, applications: readonly Reported[]): ReadonlySet<string> {
  return transact(() => {
    const known = new Set(toldBy([subject]).map(({ application }) => application))
    const first = applications.filter(({ id }) => !known.has(id))
    for (const { id, field, application } of first)
      ToldApplications.insert({
        subject,
        application: id,
        work: application.activity_id,
        date: application.date,
        field: field._id,
        field_name: field.name,
      })
    return new Set(first.map(({ id }) => id))
  })
}

export const forgetTold = (subject: string, applications: ReadonlySet<string>): void =>
  void ToldApplications.remove(ownedWhere({ subject, application: { $in: [...applications] } }))

/** Keeps in mind what the portal has after its answer. */
export function noteTold(
  subject: string,
  { type, applications, takenBack }: ApplicationReport,
  { refused, unchanged, removed }: ReportAnswer,
  first: ReadonlySet<string>,
): void {
  const left = new Set([...refused.map(({ id }) => id), ...unchanged])
  const gone = new Set([...removed, ...(type > 1 ? takenBack : []), ...[...left].filter(id => first.has(id))])
  const taken = new Map(applications.flatMap(one => (left.has(one.id) ? [] : [[one.id, one]])))
  for (const { _id, application, date, field_name } of [...toldBy([subject]).frozen()]) {
    const now = taken.get(application)
    if (gone.has(application)) ToldApplications.remove(_id)
    else if (now && (now.application.date.getTime() !== date.getTime() || now.field.name !== field_name))
      ToldApplications.update(_id, { $set: { date: now.application.date, field_name: now.field.name } })
  }
}
