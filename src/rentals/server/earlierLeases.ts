import { parcelCode } from '../../cadastre/data/parcelCode.ts'
import { type Day, dayOf } from '../../core/data/dates.ts'
import { addUnder, ownedWhere } from '../../platform/data.ts'
import type { Claim } from '../data/claims.ts'
import { farthest, type LeasePayments, settle } from '../data/covering.ts'
import { type Payment, Payments } from '../data/payments.ts'
import { type Identity, identityOf, isSamePerson, plainAccount } from '../data/samePerson.ts'
import { alive, plainNumber, platKey, type Rental, Rentals } from '../data/rentals.ts'
import { countDues } from '../data/terms.ts'

export const ownPayments = ({ _id }: Pick<Rental, '_id'>) =>
  Payments.find({ rental_id: _id }, { sort: { created: 1 } }).fetch()

const wasSent = ({ paid, ordered, deleted }: Payment) => !deleted && !!(paid || ordered)
/** Those for which something was sent: of a deleted lease nothing else is left to others. */
function withMoney(rentals: readonly Rental[]): Rental[] {
  const sent = { deleted: null, $or: [{ paid: { $ne: null } }, { ordered: { $ne: null } }] }
  const ids = new Set(Payments.distinct('rental_id', { ...sent, rental_id: { $in: rentals.map(({ _id }) => _id) } }))
  return rentals.filter(({ _id }) => ids.has(_id))
}

/** Of a parcel whose cadastral area nobody has filled in. */
const SOMEWHERE = '? '
const landOf = ({ plats }: Rental) =>
  new Set(plats.flatMap(plat => platKey(plat) || (plat.plat_code ? SOMEWHERE + parcelCode(plat.plat_code) : [])))
const codeOf = (key: string) => key.slice(key.indexOf(' ') + 1)

function haveCommonLand(one: ReadonlySet<string>, other: ReadonlySet<string>): boolean {
  if ([...one].some(key => other.has(key))) return true
  const isSomewhere = (key: string) => key.startsWith(SOMEWHERE)
  const isAmong = (keys: ReadonlySet<string>, all: ReadonlySet<string>) => {
    const loose = new Set([...keys].filter(isSomewhere).map(codeOf))
    return !!loose.size && [...all].some(key => loose.has(codeOf(key)))
  }
  return isAmong(one, other) || isAmong(other, one)
}

/** No lease has lost more: of a longer list the last ones stay, as each is compared with each. */
const MOST_FORMER = { people: 300, plats: 10_000 }

/** Notes what a lease loses: people and land that go often get a lease of their own. What was mistyped at its entry never held. */
export function keepFormer(rental: Rental, before: Rental): void {
  if (dayOf(before.created) === dayOf(new Date()) && !ownPayments(rental).some(wasSent)) return
  const [now, land] = [rental.lenders.map(identityOf), landOf(rental)]
  const had = before.lenders.map(identityOf)
  const stays = (one: Identity) => now.some(other => isSamePerson(one, other))
  if (had.every(stays) && [...landOf(before)].every(key => land.has(key))) return
  const known: Pick<NonNullable<Rental['former']>, 'people' | 'plats'> = before.former ?? { people: [], plats: [] }
  const since = new Date()
  const people: typeof known.people = []
  for (const one of [...known.people, ...had.map(person => ({ ...person, since }))])
    if (![...now, ...people].some(other => isSamePerson(one, other))) people.push(one)
  const plats = [...new Set([...known.plats, ...landOf(before)])].filter(key => !land.has(key))
  const former = { since, people: people.slice(-MOST_FORMER.people), plats: plats.slice(-MOST_FORMER.plats) }
  Rentals.update(rental._id, { $set: { former } })
}

/** A lease with all that another one can be known by as the same. */
interface Marked {
  rental: Rental
  people: Identity[]
  /** Each name and number of theirs. */
  marks: Set<string>
  land: Set<string>
  number: string
  account: string
  symbol: string
}
const marksOf = (marks: object): string[] =>
  Object.entries(marks).flatMap(([kind, mark]) => (mark ? `${kind}${mark}` : []))
function marked(rental: Rental): Marked {
  // without a name there is still the account
  const people = rental.lenders.length ? rental.lenders.map(identityOf) : [identityOf({})]
  return {
    rental,
    people,
    marks: new Set(people.flatMap(marksOf)),
    land: landOf(rental),
    number: plainNumber(rental.contract_number),
    account: plainAccount(rental),
    symbol: rental.variable_symbol?.trim() ?? '',
  }
}
const withFormer = (rental: Rental): Marked => {
  const now = marked(rental)
  const { former } = rental
  const people = [...now.people, ...(former?.people ?? [])]
  return {
    ...now,
    people,
    marks: new Set(people.flatMap(marksOf)),
    land: new Set([...now.land, ...(former?.plats ?? [])]),
  }
}

/** Whether a lease with a number of its own was there already when money was sent for the other. */
const stoodBeside = ({ rental, number }: Marked, earlier: Marked): boolean =>
  !!number &&
  !!earlier.number &&
  ownPayments(earlier.rental).some(payment => wasSent(payment) && (payment.ordered ?? payment.paid)! > rental.created)

const isOneMark = (one: string, other: string) => !!one && one === other

/** Pairs of people who were compared. */
interface Effort {
  pairs: number
}

/** Two people with birth numbers are one by these or by their name. */
const areNumbered = ({ people }: Marked): boolean => people.every(({ born }) => !!born && born.length > 6)
/** Hundreds may own a parcel: only those of whom both leases name something are compared, unless the account alone may tell. */
function haveOneOwner(lease: Marked, earlier: Marked, effort: Effort): boolean {
  const haveOneAccount = isOneMark(lease.account, earlier.account)
  const isByAccount = haveOneAccount && !(areNumbered(lease) && areNumbered(earlier))
  const likely = ({ people }: Marked, { marks }: Marked) =>
    isByAccount ? people : people.filter(one => marksOf(one).some(mark => marks.has(mark)))
  const [own, others] = [likely(lease, earlier), likely(earlier, lease)]
  effort.pairs += own.length * others.length
  return own.some(one => others.some(other => isSamePerson(one, other, haveOneAccount)))
}

/** Whether a lease has somebody's land, or the same agreement, that an earlier one was paid for. */
function isHeir(lease: Marked, earlier: Marked, effort: Effort = { pairs: 0 }): boolean {
  if (lease.rental._id === earlier.rental._id || !haveOneOwner(lease, earlier, effort)) return false
  const haveOneAccount = isOneMark(lease.account, earlier.account)
  if (isOneMark(lease.number, earlier.number) || haveCommonLand(lease.land, earlier.land)) return true
  // where no land is written down, only the money's way tells
  const isWithoutLand = !lease.land.size || !earlier.land.size
  const isOneWay =
    !!earlier.rental.deleted && isWithoutLand && (haveOneAccount || isOneMark(lease.symbol, earlier.symbol))
  return isOneWay && !stoodBeside(lease, earlier)
}

/** Leases by whatever names their owners, so that not each has to be compared with each. */
function byOwner(leases: readonly Marked[]) {
  const keysOf = ({ marks, account }: Marked) => [...marksOf({ account }), ...marks]
  const found = new Map<string, Marked[]>()
  for (const lease of leases) for (const key of new Set(keysOf(lease))) addUnder(found, key, lease)
  return (lease: Marked) => new Set(keysOf(lease).flatMap(key => found.get(key) ?? []))
}

const firstDivided = ({ rental: one }: Marked, { rental: other }: Marked) =>
  Number(!one.former) - Number(!other.former) || +one.created - +other.created || (one._id < other._id ? -1 : 1)

/** No family has as many leases of the same land: each of so many stands by itself. */
const MOST_RELATED = 300
/** Nor do they owe so many instalments, all of which are reckoned together. */
const MOST_DUES = 10_000
/** Nor are hundreds of owners of one name compared with hundreds. */
const MOST_PAIRS = 50_000

/**
 * What was sent under leases that were deleted or divided since. It counts for the standing leases that took over their
 * people and land, each crown for one of them.
 */
export function earlierLeases() {
  const ever = { $gt: new Date(0) }
  const gone = withMoney(Rentals.find(ownedWhere({ deleted: ever })).fetch()).map(marked)
  const divided = Rentals.find(ownedWhere({ ...alive, 'former.since': ever })).map(withFormer)
  const earlier = [...gone, ...divided]
  const earlierOf = byOwner(earlier)
  let standing: ReturnType<typeof byOwner> | undefined
  const standingOf = (lease: Marked) =>
    (standing ??= byOwner(Rentals.find(ownedWhere({ ...alive })).map(marked)))(lease)

  /** All leases that have to do with one another's money. */
  function groupOf(rental: Rental) {
    const heirs = new Map<string, Marked>()
    const sources = new Set<Marked>()
    const open: Marked[] = []
    let dues = 0
    const effort = { pairs: 0 }
    const isMany = () => heirs.size + sources.size > MOST_RELATED || dues > MOST_DUES || effort.pairs > MOST_PAIRS
    const addHeir = (lease: Marked) => {
      if (heirs.has(lease.rental._id) || isMany()) return
      heirs.set(lease.rental._id, lease)
      dues += countDues(lease.rental.payments)
      open.push(lease)
    }
    const addSource = (source: Marked) => {
      if (sources.has(source) || isMany()) return
      sources.add(source)
      if (!source.rental.deleted) addHeir(marked(source.rental))
      for (const lease of standingOf(source)) if (!isMany() && isHeir(lease, source, effort)) addHeir(lease)
    }
    earlier.filter(source => source.rental._id === rental._id).forEach(addSource)
    // what counted for one that is deleted now may count for others
    if (rental.deleted) open.push(marked(rental))
    else addHeir(marked(rental))
    for (const lease of open)
      for (const source of earlierOf(lease)) if (!isMany() && isHeir(lease, source, effort)) addSource(source)
    if (isMany()) return { heirs: rental.deleted ? [] : [marked(rental)], sources: [] }
    return { heirs: [...heirs.values()].sort(firstDivided), sources: [...sources] }
  }

  function leasesWithPayments(rental: Rental): LeasePayments[] {
    const { heirs, sources } = groupOf(rental)
    const gone = sources.filter(source => source.rental.deleted)
    return [...heirs, ...gone].map(lease => {
      const source = sources.find(each => each.rental._id === lease.rental._id)
      const own = source ? heirs.filter(heir => isHeir(heir, source)) : []
      return {
        rental: lease.rental,
        payments: ownPayments(lease.rental),
        heirs: new Set(own.map(heir => heir.rental._id)),
      }
    })
  }
  const known = new Map<string, Claim[]>()

  return {
    /** What a lease owes until a day, or as far as anybody pays ahead. */
    claimsOf(rental: Rental, to?: Day): Claim[] {
      const end = to && to > farthest() ? to : farthest()
      const key = (_id: string) => `${_id} ${end}`
      if (!known.has(key(rental._id))) {
        const leases = leasesWithPayments(rental)
        for (const { rental: each } of leases) known.set(key(each._id), [])
        for (const claim of settle(leases, end)) known.get(key(claim.rental._id))!.push(claim)
      }
      return known.get(key(rental._id))!.filter(({ due }) => !to || due <= to)
    },
    /** The standing leases whose claims may change with this one, itself among them. */
    relatedTo: (rental: Rental): Rental[] => groupOf(rental).heirs.map(({ rental: other }) => other),
  }
}
