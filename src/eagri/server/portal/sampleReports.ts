import { collection, date, type DocumentOf, free, record, same, text, textTable } from '../../../platform/data.ts'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { transact } from '../../../platform/server.ts'
import { applicationId, type Reported } from '../../data/export/applications.ts'
import { type ApplicationReport, type PortalAccount, portalFailure, type ReportAnswer } from './portal.ts'

/** What the sample portal has been told. It outlives a restart, as the real one does. */
const Applications = collection(
  'SamplePortal.Applications',
  record({
    /** The subject with the application's own id. */
    _id: text().optional(),
    subject: text(),
    block: text(),
    date: date(),
    content: free<Reported['application']>(),
  }),
  { indexes: ['subject'] },
)

const reason = textTable('eagri.portal.sample.', ['foreignBlock', 'future'])

function refusalOf({ field, application }: Reported, blocks: ReadonlySet<string>): string | undefined {
  const { IDDPB, CTVEREC = '', ZKOD = '' } = field.land_area ?? {}
  if (!IDDPB || !blocks.has(IDDPB)) return reason('foreignBlock', { block: `${CTVEREC} ${ZKOD}`.trim() })
  return application.date > new Date() ? reason('future') : undefined
}

type Held = Readonly<DocumentOf<typeof Applications>>

/** Whether an application lies where the new report replaces all that there is. */
function inReplaced({ type, from, to, applications }: ApplicationReport): (held: Held) => boolean {
  if (!applications.length) return () => false
  if (type === 4) return ({ date }) => date.getFullYear() === from.getFullYear()
  const blocks = new Set(type === 3 ? applications.map(({ field }) => field.land_area?.IDDPB) : [])
  const [first, last] = [startOfDay(from), endOfDay(to)]
  return ({ block, date }) => blocks.has(block) && date >= first && date <= last
}

/** On its own field, what was told of works that count in this one now. */
const formerIds = ({ field, former }: Reported) => former.map(work => applicationId(work, field._id))

/** What the portal has no more once it takes these. */
function outdated(report: ApplicationReport, taken: readonly Reported[], refused: readonly Reported[]) {
  const current = new Set(taken.map(({ id }) => id))
  const replaced = new Set(taken.flatMap(formerIds))
  const works = new Set(taken.flatMap(({ application, former }) => [application.activity_id, ...former]))
  const kept = new Set([...report.kept, ...refused.flatMap(one => [one.id, ...formerIds(one)])])
  const takenBack = new Set(report.takenBack)
  const isReplaced = inReplaced(report)
  return (id: string, held: Held): boolean => {
    if (current.has(id)) return false
    const work = held.content.activity_id
    if (replaced.has(id) || takenBack.has(id)) return true
    return !kept.has(id) && !kept.has(work) && (works.has(work) || isReplaced(held))
  }
}

export function takeReport(
  { username, subjectId: subject }: PortalAccount,
  report: ApplicationReport,
  blocks: ReadonlySet<string>,
): ReportAnswer {
  const reasons = new Map(report.applications.map(one => [one, refusalOf(one, blocks)]))
  const [taken, refused] = [
    report.applications.filter(one => !reasons.get(one)),
    report.applications.filter(one => reasons.get(one)),
  ]
  const known = new Map(
    Applications.find({ subject })
      .frozen()
      .map((held): [string, Held] => [held._id.slice(subject.length + 1), held]),
  )
  const added = taken.filter(({ id }) => !known.has(id))
  // the same work may stand there on the same block by parts, or for a field that was divided since
  const current = new Set(report.applications.map(({ id }) => id))
  const others = new Set(
    [...known].flatMap(([id, { content, block }]) => (current.has(id) ? [] : `${content.activity_id} ${block}`)),
  )
  const isOld = ({ id, application, former, field }: Reported) => {
    const held = known.get(id)
    if (held && !same(held.content, application)) return true
    // a sending that broke amid a merge has left the parts beside their whole
    return [...(held ? [] : [application.activity_id]), ...former].some(work =>
      others.has(`${work} ${field.land_area!.IDDPB}`),
    )
  }
  const unchanged = report.type === 1 ? taken.filter(isOld) : []

  function store(applications: readonly Reported[]): void {
    for (const one of applications) {
      if (unchanged.includes(one)) continue
      const { date: day } = one.application
      const values = { subject, block: one.field.land_area!.IDDPB!, date: day, content: one.application }
      const held = known.get(one.id)
      if (!held) Applications.insert({ _id: `${subject}/${one.id}`, ...values })
      else if (isOld(one)) Applications.update(held._id, { $set: values })
    }
  }
  if (username === 'vypadek' && added.length === taken.length && taken.length > 1) {
    transact(() => store(taken.slice(0, taken.length >> 1)))
    throw portalFailure('general')
  }
  const isOutdated = outdated(report, taken, refused)
  const removed = report.type > 1 ? [...known].filter(([id, held]) => isOutdated(id, held)) : []
  transact(() => {
    for (const [, held] of removed) Applications.remove(held._id)
    store(taken)
  })
  return {
    added: added.filter(one => !unchanged.includes(one)).length,
    unchanged: unchanged.map(({ id }) => id),
    removed: removed.map(([id]) => id),
    refused: refused.map(one => ({ id: one.id, reason: reasons.get(one)! })),
  }
}

/** What the sample portal has been told by a farm. */
export const heldBy = (subject: string): Held[] => Applications.find({ subject }).fetch()
