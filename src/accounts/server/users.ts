import { currentCaller } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Users } from '../data/users.ts'
import { UsersApi } from '../data/usersApi.ts'

answer(UsersApi.me, () => Users.findOne(currentCaller().userId))
