import { currentCaller, findUser, userIsCompanyAdmin } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { Companies, CompaniesApi, COMPANY_FOR_COLLEAGUES } from '../data/companies.ts'

const mine = () =>
  Companies.find(
    findUser(currentCaller().userId)?.companyId || undefined,
    userIsCompanyAdmin() ? {} : { fields: COMPANY_FOR_COLLEAGUES },
  )

publish(CompaniesApi.PUB.USER_COMPANY, mine, 'as asked')
publish(CompaniesApi.PUB.ALL, mine, 'as asked')
publish(CompaniesApi.PUB.ADMIN_ALL, () => Companies.find({}, { fields: { profile: 0 } }), 'as asked')

answer(CompaniesApi.getMyCompany, () => mine().fetch()[0])
