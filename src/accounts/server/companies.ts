import { currentCaller, findUser } from '../../platform/data.ts'
import { publish } from '../../platform/server.ts'
import { Companies, CompaniesApi } from '../data/companies.ts'

const mine = () => Companies.find(findUser(currentCaller().userId)?.companyId ?? { _id: { $in: [] } })

publish(CompaniesApi.PUB.USER_COMPANY, mine, 'as asked')
publish(CompaniesApi.PUB.ALL, mine, 'as asked')
publish(CompaniesApi.PUB.ADMIN_ALL, () => Companies.find(), 'as asked')
