import { collection, date, free, record, same, text, textTable } from '../../../platform/data.ts'
import { transact } from '../../../platform/server.ts'
import type { Reported } from '../../data/export/applications.ts'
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

/** What the new report takes the place of. */
function replaced({ type, from, to, applications }: ApplicationReport, subject: string) {
  if (type < 3) return undefined
  const [first, last] =
    type === 4 ? [new Date(from.getFullYear(), 0, 1), new Date(from.getFullYear() + 1, 0, 1)] : [from]
  const blocks = applications.flatMap(({ field }) => field.land_area?.IDDPB ?? [])
  return {
    subject,
    date: { $gte: first, ...(last ? { $lt: last } : { $lte: to }) },
    ...(type === 3 && { block: { $in: blocks } }),
  }
}

export function takeReport(
  { username, subjectId: subject }: PortalAccount,
  report: ApplicationReport,
  blocks: ReadonlySet<string>,
): ReportAnswer {
  const refused = report.applications.flatMap(one => {
    const why = refusalOf(one, blocks)
    return why ? { id: one.id, reason: why } : []
  })
  const out = new Set(refused.map(({ id }) => id))
  const taken = report.applications.filter(({ id }) => !out.has(id))
  const idOf = ({ id }: Reported) => `${subject}/${id}`
  const known = new Map(Applications.find({ _id: { $in: taken.map(idOf) } }).map(each => [each._id, each]))
  const isFirst = !known.size

  function store(applications: readonly Reported[]): void {
    for (const one of applications) {
      const before = known.get(idOf(one))
      const { date: day } = one.application
      const values = { subject, block: one.field.land_area!.IDDPB!, date: day, content: one.application }
      if (!before) Applications.insert({ _id: idOf(one), ...values })
      else if (report.type > 1 && !same(before.content, values.content))
        Applications.update(before._id, { $set: values })
    }
  }
  if (username === 'vypadek' && isFirst && taken.length > 1) {
    transact(() => store(taken.slice(0, taken.length >> 1)))
    throw portalFailure('general')
  }
  transact(() => {
    const old = replaced(report, subject)
    if (old) Applications.remove({ ...old, _id: { $nin: taken.map(idOf) } })
    store(taken)
  })
  return { added: taken.length - known.size, refused }
}
