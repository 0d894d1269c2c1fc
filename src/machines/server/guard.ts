import { type User, Users } from '../../accounts/data/users.ts'
import { oturf } from '../../core/data/geometry/index.ts'
import {
  addUnder,
  collection,
  type Doc,
  hasProvedAddress,
  OTHER,
  type Permission,
  t,
  userIsInRoleByUser,
} from '../../platform/data.ts'
import {
  inTurns,
  readInTurns,
  remind,
  schedule,
  sendText,
  settings,
  textMessages,
  withoutAddresses,
} from '../../platform/server.ts'
import { CurrentTrackers, type TrackerRecord } from '../data/currentTrackers.ts'
import { type ActiveWindow, activeWindow } from '../data/guard.ts'
import { type Machine, Machines } from '../data/machineRecords.ts'
import { notDeleted } from '../data/ownership.ts'
import { MachinesGuardingSchema } from '../data/schemas/guarding.ts'

const MOST_NOTICES = 3
/** Half an hour between two notices. */
const PAUSE = 30 * 60_000

export const MachinesGuarding = collection('Kelmora.Machines.Guarding', MachinesGuardingSchema)

export type GuardRow = Pick<Machine, '_id' | 'name' | 'user_id' | 'company_id' | 'tracker_id' | 'outdoor_parking'> & {
  window: ActiveWindow
}

/** The machines that are watched at this moment, once for each open window. */
export async function findByActivatedGuard(now: Date): Promise<GuardRow[]> {
  const watched: GuardRow[] = []
  const fields = { name: 1, user_id: 1, company_id: 1, tracker_id: 1, outdoor_parking: 1, guard: 1 } as const
  for await (const machine of readInTurns(Machines.find({ 'guard.active': true, ...notDeleted }, { fields }))) {
    const { _id, name, user_id, company_id, tracker_id, outdoor_parking, guard } = machine
    for (const item of guard?.items ?? []) {
      const window = activeWindow(item, now)
      if (window) watched.push({ _id, name, user_id, company_id, tracker_id, outdoor_parking, window })
    }
  }
  return watched
}

/** Metres that a machine may seem to move: in a hall the place is less sure. */
export const getDistanceLimit = ({ outdoor_parking }: Pick<GuardRow, 'outdoor_parking'>): number =>
  outdoor_parking ? 30 : 100

/** Warns of machines that have left the place where they stood when their window began. */
export async function checkGuardedMachines(now = new Date()): Promise<void> {
  const byUnit = new Map<string, GuardRow[]>()
  for (const row of await findByActivatedGuard(now)) if (row.tracker_id) addUnder(byUnit, row.tracker_id, row)
  for await (const [unit, rows] of inTurns(byUnit)) {
    try {
      await checkUnit(unit, rows, now)
    } catch (error) {
      console.error('A guarded machine could not be checked:', rows[0]?._id, error)
    }
  }
}

async function checkUnit(unit: string, rows: readonly GuardRow[], now: Date): Promise<void> {
  const tracker = CurrentTrackers.findOne({ tracker_id: unit })
  // a farm that has given the unit back may still name it in a machine
  const carriers = rows.filter(({ _id }) => _id === tracker?.machine_id)
  const place = tracker?.last_position_record
  const heard = tracker?.last_record?.local_date
  const stored = MachinesGuarding.findOne(unit)
  // of several open windows the one that counts already goes on, or each would begin the count anew
  const row = carriers.find(({ window }) => window.key === stored?.key) ?? carriers[0]
  if (!row || !place || !heard || new Date(heard) < row.window.began) return
  if (stored?.key !== row.window.key) return begin(unit, row, place, now)

  const moved = metresBetween(stored.initialization_record, place)
  if (moved === undefined || moved < getDistanceLimit(row)) return
  // it was there before its hours began, and its unit could tell that only now
  if (place.local_date && new Date(place.local_date) < row.window.began) return begin(unit, row, place, now)
  const { sent_at, sending_count = 0 } = stored
  if (sending_count >= MOST_NOTICES || (sent_at && now.getTime() - sent_at.getTime() < PAUSE)) return
  const people = row.company_id ? Users.find({ companyId: row.company_id, deleted: null }).fetch() : []
  if (!people.length) return
  MachinesGuarding.update(unit, { $set: { sent_at: now, sending_count: sending_count + 1 } })
  for (const person of people.filter(each => isTold(each, 'machines_guarding_notification.view'))) {
    await warn(person, row).catch((error: unknown) => console.error('A warning was not sent:', person._id, error))
  }
}

function begin(unit: string, { user_id, company_id, window }: GuardRow, place: TrackerRecord, now: Date): void {
  const state: Doc<typeof MachinesGuardingSchema> = {
    user_id,
    company_id,
    created: now,
    initialization_record: place,
    sending_count: 0,
    key: window.key,
  }
  MachinesGuarding.update(unit, { $set: { ...state, sent_at: null } }, { upsert: true })
}

function metresBetween(from: TrackerRecord | undefined, to: TrackerRecord): number | undefined {
  if (from?.lng === undefined || from.lat === undefined || to.lng === undefined || to.lat === undefined)
    return undefined
  return oturf.distance([from.lng, from.lat], [to.lng, to.lat], { units: 'meters' })
}

/** Administrators are told of everything in their company. */
export const isTold = ({ _id, companyId }: User, permission: Permission): boolean =>
  !!companyId && [permission, OTHER.COMPANY_ADMIN].some(role => userIsInRoleByUser(_id, companyId, role))

async function warn(person: User, { name: named, window: { from, to } }: GuardRow): Promise<void> {
  const name = withoutAddresses(named)
  const map = `${settings.rootUrl}/mapa`
  const { companyId, emails, withoutPassword } = person
  try {
    if (person.profile?.phone && hasProvedAddress(person) && textMessages.source() !== 'off')
      sendText(person, t('machines.guard.message', { name, map }))
  } finally {
    // it is told where he signs in, whatever other address he has chosen for reminders
    await remind([{ companyId, emails, withoutPassword }], {
      subject: t('machines.guard.subject', { name }),
      text: t('machines.guard.text', { name, from, to, map }),
    })
  }
}

schedule('* * * * *', () => checkGuardedMachines())
