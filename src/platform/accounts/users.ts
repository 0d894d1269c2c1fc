import { collection } from '../documents/collection.ts'
import { modify } from '../documents/modify.ts'
import { Failure } from '../methods/failure.ts'
import { as, method } from '../methods/method.ts'
import { publication } from '../methods/publication.ts'
import { currentCaller } from '../rights/caller.ts'
import { date, flag, free, list, record, text } from '../schema/schema.ts'

/** What the platform reads of a user; the accounts area declares the whole record and puts it in this one's place. */
const PlatformUserSchema = record({
  _id: text().optional(),
  emails: list(record({ address: text(), verified: flag() })).optional(),
  createdAt: date().optional(),
  lastLoginAt: date().optional(),
  companyId: text().optional(),
  companyOwnerId: text().optional(),
  profile: free().optional(),
  roles: free<Record<string, string[]>>().optional(),
  deleted: date().optional(),
}).open()

export const Users = collection('users', PlatformUserSchema, {
  indexes: ['companyId', 'companyOwnerId'],
  // what a farm notes down about somebody isn't for him
  hidden: ['services', '_impersonateToken', 'note'],
})

/** Whether somebody reads what is sent to his address: he has set a password through a mail. */
export const hasProvedAddress = (
  user: { emails?: readonly { verified: boolean }[] | undefined } | undefined,
): boolean => !!user?.emails?.[0]?.verified

/** Another's farm has him under an address that nobody has proved: whoever reads his mail may never have heard of it. */
export const isNamedByOthers = (
  user: { companyOwnerId?: string | undefined; emails?: readonly { verified: boolean }[] | undefined } | undefined,
): boolean => !!user?.companyOwnerId && !hasProvedAddress(user)

/** One letter box has as many addresses with a plus as somebody likes. */
export const letterBoxOf = (address: string): string => address.toLowerCase().replace(/\+[^@]*/, '')

export interface Reminded {
  _id?: string | undefined
  companyId?: string | undefined
  companyOwnerId?: string | undefined
  emails?: readonly { address?: string | undefined; verified: boolean }[] | undefined
  profile?: { info_email?: string | null | undefined } | undefined
  withoutPassword?: boolean | undefined
}
/** Where somebody is reminded: at the address that he has chosen for it, or where he signs in. */
export const reminderAddress = (user: Reminded | undefined): string =>
  user?.profile?.info_email || user?.emails?.[0]?.address || ''

export interface SignedIn {
  id: string
  token: string
  tokenExpires: Date
}

const answer = { on: 'server', gives: {} as { type?: SignedIn } } as const
const password = () => text().min(8).max(200).label('common.password')
const email = () => text().max(254).label('common.email')
/** A secret that the device has made up for itself; one that is known is not held up by others' guesses. */
const device = () => text().max(100).optional()

export const AccountsApi = {
  PUB: { ME: publication('me', { may: 'everyone' }) },
  createUser: method('createUser', {
    args: [
      record({
        email: email(),
        password: password(),
        profile: free().optional(),
        /** The key of a mailed invitation to another's farm, which ends with it. */
        link: text().max(200).optional(),
        device: device(),
      }),
    ],
    may: 'everyone',
    ...answer,
  }),
  login: method('login', {
    args: [
      record({
        user: record({ email: email() }).optional(),
        password: text().max(200).optional(),
        resume: text().max(200).optional(),
        device: device(),
      }),
    ],
    may: 'everyone',
    ...answer,
  }),
  logout: method('logout', { args: [], may: 'everyone', on: 'server' }),
  changePassword: method('changePassword', { args: [text().max(200), password()], may: 'signedIn', on: 'server' }),
  forgotPassword: method('forgotPassword', {
    args: [record({ email: email() })],
    may: 'everyone',
    on: 'server',
    /** False where the server has no way to send mails, whoever asks. */
    gives: as<boolean>(),
  }),
  /** The address whose password a mailed link sets; nothing once it has been used, or is too old. */
  addressOfLink: method('addressOfLink', {
    args: [text().max(200)],
    may: 'everyone',
    on: 'server',
    gives: as<string | undefined>(),
  }),
  /** Sets the password that a mailed link asks for, also an invited colleague's first one, and signs in. */
  resetPassword: method('resetPassword', {
    /** With the third one he leaves the farm that he signs in to with this address and password. */
    args: [text().max(200), password(), flag().optional(), device()],
    may: 'everyone',
    ...answer,
  }),
}

/** Fields that a user may set on his own document; areas add theirs. */
const ownFields = new Set<string>()
export function letUsersWrite(...paths: string[]): void {
  for (const path of paths) ownFields.add(path)
}

export const mayWriteOwn = (path: string): boolean =>
  [...ownFields].some(allowed => path === allowed || path.startsWith(allowed + '.'))

/** A path that leads through a single value, as "profile.name.x" does, is the sender's mistake and no fault of ours. */
function mustFit(changes: Record<string, unknown>): void {
  try {
    modify(Users.findOne(currentCaller().userId) ?? { _id: '' }, { $set: changes })
  } catch {
    throw new Failure(501, 'common.badArguments')
  }
}

export const updateMe = method('Orvana_User_UpdateMe', {
  args: [free()],
  may: 'signedIn',
  run(changes: Record<string, unknown>) {
    const refused = Object.keys(changes).find(path => !mayWriteOwn(path))
    if (refused) throw new Failure(601, 'common.unauthorized', refused)
    mustFit(changes)
    return Users.update(currentCaller().userId, { $set: changes })
  },
})
