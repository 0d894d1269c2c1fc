import { BADGE, setBadge } from '../../data/portal/badges.ts'
import { RegistryApi } from '../../data/portal/companiesApi.ts'
import { companyOf, isEagriFilledIn, isUnchanged } from '../../data/portal/portalAccounts.ts'
import { Users } from '../../../accounts/data/users.ts'
import { round } from '../../../core/data/numbers.ts'
import { currentCaller, Failure, ownedWhere } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import { PublicLpisApi } from '../../data/publicRegister.ts'
import { registryAnswers } from '../../data/portalAnswers.ts'
import { thePortal } from './portal.ts'
import { accountOf, runningUpdates, startUpdate, stopUpdate } from './update.ts'
import { writeBlock } from './writing.ts'

const me = () => Users.findOne(currentCaller().userId)

answer(RegistryApi.getBasicInfo, () => ({
  fieldsCnt: Fields.find(ownedWhere()).count(),
  updateInProgress: runningUpdates(currentCaller().userId).length > 0,
}))

answer(RegistryApi.checkCredentials, async ({ _id, eagri }) => {
  const stored = companyOf(me(), _id)?.eagri
  const password = isUnchanged(eagri.password) ? stored?.password : eagri.password
  await thePortal().check(accountOf({ ...eagri, password }))
  setBadge(currentCaller().userId, BADGE.EAGRI_CREDENTIALS_ERROR, false)
})

answer(RegistryApi.startUpdate, ({ _id, eagri: choices }) => {
  const company = companyOf(me(), _id)
  if (!company || !isEagriFilledIn(company.eagri)) throw new Failure(404, 'eagri.update.noAccount')
  const { avoidSyncFields, avoidSyncCrops } = choices ?? company.eagri!
  startUpdate(company._id, { avoidSyncFields, avoidSyncCrops })
})
answer(RegistryApi.stopUpdate, stopUpdate)

answer(registryAnswers.soilTests, () => thePortal().soilTests(accountOf(companyOf(me(), undefined)?.eagri)))
answer(registryAnswers.harmfulOrganisms, ({ cadastralCode }) => thePortal().hasHarmfulOrganisms(cadastralCode))

answer(PublicLpisApi.search, text => thePortal().search(text))
answer(PublicLpisApi.importUserLandAreas, async registryUser => {
  try {
    const blocks = await thePortal().blocksOf(registryUser)
    return transact(() => {
      let [number, area] = [0, 0]
      for (const block of blocks) {
        const known = EagriLandAreas.findEagriLandAreaByIDDPB(block.record.IDDPB!)
        // the farm's own land does not become a customer's
        if (known && !known.archived && known.land_area?.customer !== 1) continue
        writeBlock({ ...block, record: { ...block.record, customer: 1 } }, { bringBack: true })
        number++
        area += Number(block.record.VYMERA) || 0
      }
      return { number, area: round(area, 2) }
    })
  } catch (error) {
    console.error('The public land register:', error)
    return -1
  }
})
