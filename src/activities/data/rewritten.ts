import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { formatDateTimeNS, formatHectares, number } from '../../core/data/formatting.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { machineName, Machines } from '../../machines/data/machineRecords.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { currentCaller, owned, same, t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import { SEE_MOVES } from '../../stores/data/permissions.ts'
import { standingOf } from '../../stores/data/standing.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { type ActivityInput, doseIn, isLivestock } from './joinedInputs.ts'
import { getActivityTypeLabel } from './typeLooks.ts'

// Undoing a merge puts the whole in the archive, and merging again what was taken apart does so with the parts. What
// people have written into it since would go there with it. So such a record remembers what it had said before.

/** What the program keeps by itself, or works out from the rest. */
const OWN_KEEPING: readonly string[] = [
  '_id',
  'version',
  'last_update',
  'archived',
  'closed',
  'confirmed_by',
  'merged_from',
  'merged_to',
  'rewritten',
  'shifts',
  'duration',
  'length_told',
  'time_worked',
  'covered_area',
  'covered_area_ratio',
  'refueling_id',
  'activity_data_history',
  'left_behind',
  'former_land',
  'telematics',
  'planned',
]

type Rewritten = NonNullable<Activity['rewritten']>

/** A work that came out of a merge is followed from then on. */
export const followed = ({ rewritten }: Activity): Rewritten => rewritten ?? { was: {}, by: [] }

const isFollowed = ({ merged_from, rewritten }: Activity): boolean => !!merged_from?.length || !!rewritten

/** Those who have written, the caller as the last of them. */
function andCaller(by: Rewritten['by']): Rewritten['by'] {
  const { userId } = currentCaller()
  return [...by.filter(each => each.user_id !== userId), { ...(userId && { user_id: userId }), date: new Date() }]
}

/** Land that is another field's again has gone there by itself: nobody has written that. */
function isOnLandBack({ land_areas = [] }: Activity, { land_areas: before = [] }: Activity): boolean {
  const left = before.map(({ land_area_id: id }) => id).filter(id => !land_areas.some(area => area.land_area_id === id))
  const archived = { ...owned(left), archived: { $ne: null } }
  return !!left.length && Fields.find(archived).count() === left.length
}

/** What the record remembers once it is written anew; nothing where it remembers what it did. */
function remembering(now: Activity, before: Activity): Rewritten | undefined {
  if (!isFollowed(before)) return undefined
  const changed = (Object.keys({ ...before, ...now }) as (keyof Activity)[]).filter(
    field =>
      !OWN_KEEPING.includes(field) &&
      !same(now[field] ?? null, before[field] ?? null) &&
      !(field === 'land_areas' && isOnLandBack(now, before)),
  )
  if (!changed.length) return undefined
  const { was, by, moves } = followed(before)
  return {
    was: { ...Object.fromEntries(changed.map(field => [field, before[field] ?? null])), ...was },
    by: andCaller(by),
    ...(moves && { moves }),
  }
}

Activities.before.update.push((draft, before) => {
  const rewritten = remembering(draft, before)
  if (rewritten) draft.rewritten = rewritten
})

/** For what is written past the hooks. */
export function remember(before: Activity): void {
  const now = Activities.findOne(before._id)
  const rewritten = now && remembering(now, before)
  if (rewritten) Activities.direct.update(before._id, { $set: { rewritten } })
}

/** The storekeeper has changed or deleted what the work moved: its price, say, stands in the move alone. */
export function rememberMove(before: ItemMove): void {
  const work = before.activity_id ? Activities.findOne(before.activity_id) : undefined
  if (!work || !isFollowed(work)) return
  const { was, by, moves = [] } = followed(work)
  const { _id: move_id, amount, unit_price, note, date } = before
  const known = moves.some(move => move.move_id === move_id)
  const first = { move_id, amount, date, ...(unit_price && { unit_price }), ...(note && { note }) }
  const rewritten = { was, by: andCaller(by), moves: known ? moves : [...moves, first] }
  Activities.direct.update(work._id, { $set: { rewritten } })
}

type MoveSaid = Pick<ItemMove, 'amount' | 'date' | 'unit_price' | 'note'>
const sayMove = ({ amount, date, unit_price, note }: MoveSaid, unit = ''): string[] => [
  `${number(amount)} ${unit}`,
  unit_price ? `${number(unit_price)} Kč/${unit}` : '',
  formatDateTimeNS(date),
  note ?? '',
]

/** What the storekeeper has made of the moves of a work; in figures for those who may see them. */
function movesLost({ rewritten }: Activity): string[] {
  const maySee = SEE_MOVES.some(role => userIsInRoleOrIsCompanyAdmin(role))
  return (rewritten?.moves ?? []).flatMap(before => {
    const move = ItemMoves.findOne(owned(before.move_id))
    const card = StoreItems.findOne(move?.store_item_id)
    if (!move || !card) return []
    const [said, says] = [sayMove(before, card.unit), sayMove(move, card.unit)]
    const isDeleted = standingOf(move) === 'deleted'
    const isTold = (_: string, i: number) => said[i] !== says[i]
    if (!isDeleted && !said.some(isTold)) return []
    const label = t('activities.rewritten.move', { card: card.name })
    if (!maySee) return `${label}: ${t('activities.rewritten.corrected')}`
    const together = (all: string[]) =>
      all.filter((each, i) => each && (isDeleted || isTold(each, i))).join(', ') || '–'
    const now = isDeleted ? t('activities.rewritten.deleted') : together(says)
    return `${label}: ${now} (${t('activities.rewritten.before')} ${together(said)})`
  })
}

const amountOf = (input: ActivityInput, hectares: number): string => {
  const unit = input.dose_unit?.replace('/ha', '')
  return `${number(doseIn(unit, input, hectares) ?? input.dose)} ${unit ?? ''}`
}

/** What a record says, by its names, in the figures that the farm counts with. */
function figuresOf(work: Activity) {
  const { inputs = [], activity_data: data, machine_id, driver_id, coworkers = [] } = work
  const hectares = computeActivityCompleteArea(work)
  const gained = data?.yield || data?.amount
  const unit = data?.yield ? data.yield_unit : data?.unit
  const people = [driver_id, ...coworkers].flatMap(id => (id ? getUserName(Users.findOne(id)) : []))
  const litres = Fuel.getFuelTaken(work)
  const machine = machine_id && Machines.findOne(owned(machine_id))
  const products = inputs.map(input =>
    isLivestock(input)
      ? `${number(input.livestock?.number)} ${input.livestock?.number_unit ?? ''}`
      : `${input.input_name ?? ''} ${amountOf(input, hectares)}`,
  )
  const fields = Fields.find(owned((work.land_areas ?? []).map(area => area.land_area_id)), { fields: { name: 1 } })
  return {
    kind: getActivityTypeLabel(work.activity_type),
    fields: fields
      .frozen()
      .flatMap(field => field.name || [])
      .sort()
      .join(', '),
    times: `${formatDateTimeNS(work.from_date)} – ${formatDateTimeNS(work.to_date)}`,
    land: hectares ? `${formatHectares(hectares)} ha` : '',
    fuel: litres === undefined ? '' : `${number(litres)} l`,
    inputs: products.join(', '),
    gained: gained ? amountOf({ dose: gained, dose_unit: unit } as ActivityInput, hectares) : '',
    machine: machine ? machineName(machine) : '',
    people: people.join(', '),
    note: work.note ?? '',
    price: work.price ? `${number(work.price)} Kč` : '',
    private: work.private_track ? t('common.yes') : t('common.no'),
    confirmed: work.user_confirmed ? t('common.yes') : t('common.no'),
  }
}

/** Each figure with its name, and the fields that it stands for. */
const FIGURES: readonly [name: keyof ReturnType<typeof figuresOf>, label: string, of: readonly string[]][] = [
  ['kind', 'activities.form.type', ['activity_type']],
  ['times', 'activities.rewritten.times', ['from_date', 'to_date']],
  ['fields', 'activities.rewritten.fields', ['land_areas']],
  ['land', 'activities.rewritten.land', ['land_areas']],
  ['fuel', 'activities.form.fuel', ['fuel']],
  ['inputs', 'activities.rewritten.inputs', ['inputs']],
  ['gained', 'activities.rewritten.gained', ['activity_data']],
  ['machine', 'activities.form.machine', ['machine_id']],
  ['people', 'activities.rewritten.people', ['driver_id', 'coworkers']],
  ['note', 'activities.form.note', ['note']],
  ['price', 'activities.form.price', ['price']],
  ['private', 'activities.rewritten.private', ['private_track']],
  ['confirmed', 'activities.rewritten.confirmed', ['user_confirmed']],
]

/**
 * Line by line what would be lost of a record, and who has written it; nothing where nobody has. What was written before
 * `since` stands in the record that takes its place.
 */
export function lossesOf(work: Activity, since?: Date | null): string[] {
  const { was, by } = followed(work)
  const writers = by.filter(({ date }) => !since || date > since)
  if (!writers.length) return []
  const changed = Object.keys(was).filter(field => !same(was[field], work[field as keyof Activity] ?? null))
  const before = {
    ...work,
    ...Object.fromEntries(Object.entries(was).map(([field, value]) => [field, value ?? undefined])),
  }
  const [said, says] = changed.length ? [figuresOf(before), figuresOf(work)] : []
  const told = said && says ? FIGURES.filter(([name]) => said[name] !== says[name]) : []
  const isTold = (field: string) => told.some(([, , of]) => of.includes(field))
  const lines = [
    ...told.map(
      ([name, label]) =>
        `${t(label)}: ${says![name] || '–'} (${t('activities.rewritten.before')} ${said![name] || '–'})`,
    ),
    ...movesLost(work),
    ...(changed.every(isTold) ? [] : [t('activities.rewritten.others')]),
  ]
  const names = writers.map(({ user_id, date }) =>
    [user_id && getUserName(Users.findOne(user_id)), formatDateTimeNS(date)].filter(Boolean).join(' '),
  )
  return lines.length ? [...lines, t('activities.rewritten.by', { names: names.join(', ') })] : []
}
