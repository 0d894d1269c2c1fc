import {
  collection,
  currentCaller,
  date,
  Failure,
  GLOBAL_ROLES,
  list,
  record,
  text,
  userIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, currentLogin, makeToken, tokenHash, transact } from '../../platform/server.ts'
import { ColleaguesApi } from '../data/colleagues.ts'
import { type User, Users } from '../data/users.ts'

/**
 * Whose accounts a session has come through. A device remembers accounts too, but what it says proves nothing: the way
 * back is open to the very login that was issued for the way in.
 */
const Switches = collection(
  'AccountSwitches',
  record({
    /** Hash of the issued token. */
    _id: text().optional(),
    from: list(text()),
    until: date(),
  }),
  { indexes: ['until'] },
)

/** Who may act as another: an administrator as his people, the service's own staff as its customers. */
function mayEnter(by: User, other: User): boolean {
  // whoever runs the service is entered by nobody
  if (other.roles?.[GLOBAL_ROLES]?.length) return false
  if (by.companyId && by.companyId === other.companyId && userIsCompanyAdmin(by)) return true
  return ['devs', 'sales'].some(group => by.roles?.[GLOBAL_ROLES]?.includes(group))
}

answer(ColleaguesApi.switchUser, userId =>
  transact(() => {
    const me = currentCaller().userId!
    const login = currentLogin()
    const from = (login && Switches.findOne(login)?.from) || []
    const other = Users.findOne(userId)
    if (!other || other.deleted) throw new Failure(601, 'common.unauthorized')
    // whose rights the session has had from the start, it has in each account it enters
    const powers = Users.find({ _id: { $in: [me, ...from] }, deleted: null }).fetch()
    const isWayBack = from.includes(userId)
    if (!isWayBack && !powers.some(power => mayEnter(power, other))) throw new Failure(601, 'common.unauthorized')

    const { token, until } = makeToken(userId, 'login')
    const through = isWayBack ? from.slice(0, from.indexOf(userId)) : [...from.filter(id => id !== me), me]
    Switches.remove({ until: { $lt: new Date() } })
    if (through.length) Switches.insert({ _id: tokenHash(token), from: through, until })
    return { token, userId }
  }),
)
