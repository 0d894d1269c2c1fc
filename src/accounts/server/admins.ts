import { publish } from '../../platform/server.ts'
import { AdminsApi } from '../data/admins.ts'
import { Users } from '../data/users.ts'

/** Who somebody is and whose customer; what he keeps in his profile is his own. */
const fields = {
  username: 1,
  emails: 1,
  createdAt: 1,
  lastLoginAt: 1,
  companyId: 1,
  companyOwnerId: 1,
  ownerId: 1,
  deleted: 1,
  note: 1,
  status: 1,
  instance: 1,
  'profile.name': 1,
  'profile.phone': 1,
} as const

publish(AdminsApi.PUB.USERS_ALL, () => Users.find({}, { fields }), 'as asked')
publish(AdminsApi.PUB.ONLINE_USERS, () => Users.find({ 'status.online': true }, { fields }), 'as asked')
