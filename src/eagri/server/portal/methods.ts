/*
 * Answers the calls by which a farm checks its ministry account, starts or stops an update, asks
 * about soil and organisms, and searches or imports blocks of the public register. Whatever is
 * asked of the portal here goes through portalApart, while updates are handed on to update.ts. An
 * import writes its blocks in small transactions, marks the first steps, and only then looks for
 * fields without an outline or that no longer fit.
 */
import { BADGE } from '../../data/portal/badges.ts'
import type { LostField } from '../../data/portal/leftOut.ts'
import { RegistryApi } from '../../data/portal/companiesApi.ts'
import { companiesOf, companyOf, isUnchanged } from '../../data/portal/portalAccounts.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import { companyNumber } from '../../../core/data/companyLookup.ts'
import { round } from '../../../core/data/numbers.ts'
import { currentCaller, ownedWhere } from '../../../platform/data.ts'
import { answer, inTurns, transact, turn } from '../../../platform/server.ts'
import { fieldsWithoutOutline, namesOfLand } from '../../../fields/data/countedTwice.ts'
import { Fields } from '../../../fields/data/fields.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { PublicLpisApi, type RegistryUser } from '../../data/publicRegister.ts'
import { registryAnswers } from '../../data/portalAnswers.ts'
import { markAccount } from '../accounts/markAccount.ts'
import { ownBlocks } from '../landBlocks/landUnder.ts'
import { thePortal } from './connection.ts'
import { accountOf, companyToAskFor, markSteps, runningUpdates, startUpdate, stopUpdate } from './update.ts'
import { writeBlock } from './writing.ts'
import { registeredNow } from './writing/lostBlocks.ts'
import { fieldsOfLostBlocks } from './writing/lostFields.ts'

/** The ministry may be silent for minutes, and the caller's other questions don't wait for it. */
function portalApart() {
  const portal = thePortal()
  currentCaller().unblock()
  return portal
}

answer(RegistryApi.getBasicInfo, () => {
  // each page asks, so that the list of first steps is right wherever it stands
  markSteps()
  return {
    fieldsCnt: Fields.find(ownedWhere()).count(),
    updateInProgress: runningUpdates(currentCaller().userId).length > 0,
  }
})

answer(RegistryApi.checkCredentials, async ({ _id, eagri }) => {
  const stored = companyOf(ownerOfFarm(), _id)?.eagri
  // Where isUnchanged holds, the stored password is checked in place of the one sent.
  const password = isUnchanged(eagri.password) ? stored?.password : eagri.password
  await portalApart().check(accountOf({ ...eagri, password }))
  // Reached only when check hasn't thrown, so a refused account keeps its mark.
  markAccount(BADGE.EAGRI_CREDENTIALS_ERROR, false)
})

answer(RegistryApi.startUpdate, ({ _id, eagri: choices }) => {
  const company = companyToAskFor(_id)
  // Choices sent along win as a whole: one missing among them stays undefined and isn't filled in
  // from the company.
  const { avoidSyncFields, avoidSyncCrops } = choices ?? company.eagri!
  startUpdate(company._id, { avoidSyncFields, avoidSyncCrops })
})
answer(RegistryApi.stopUpdate, stopUpdate)

answer(registryAnswers.soilTests, () => portalApart().soilTests(accountOf(companyToAskFor(undefined).eagri)))
answer(registryAnswers.harmfulOrganisms, ({ cadastralCode }) => portalApart().hasHarmfulOrganisms(cadastralCode))

answer(PublicLpisApi.search, async text => {
  const found = await portalApart().search(text)
  const firms = companiesOf(ownerOfFarm())
  const numbers = new Set(firms.flatMap(({ id }) => companyNumber(id ?? '') ?? []))
  // Besides the company number, a field with the same user id makes him the farm's own, unless it
  // is marked as a customer's.
  const isOwn = ({ IC, IDUZIVATELE }: RegistryUser) =>
    numbers.has(IC ?? '') ||
    !!Fields.findOne(ownedWhere({ 'land_area.UZIVATEL.IDUZIVATELE': IDUZIVATELE, 'land_area.customer': { $ne: 1 } }))
  return found.map(user => ({ ...user, isOwn: isOwn(user) }))
})

/** The farm's fields that no longer fit the blocks that it has now. */
async function fieldsToMend(ids: readonly string[]): Promise<LostField[]> {
  const lost: LostField[] = []
  // The looks share the one list, which is complete only once the loop has run the last of them.
  for await (const look of inTurns(fieldsOfLostBlocks(ownBlocks(registeredNow(ids)), lost))) look()
  return lost
}

/** Blocks that are written together: others have their turn in between. */
const PORTION = 2

answer(PublicLpisApi.importUserLandAreas, async (registryUser, isOwn) => {
  try {
    const { blocks, isPartial = false } = await portalApart().blocksOf(registryUser)
    // Gathered before anything is written, so that writeBlock is told of blocks in later portions
    // too.
    const registered = new Set(blocks.flatMap(({ record }) => record.IDDPB ?? []))
    let [number, area, leftOut, isAdded] = [0, 0, 0, false]
    for (let i = 0; i < blocks.length; i += PORTION) {
      // Five blocks are written as 2, 2 and 1, with a turn after each portion.
      transact(() => {
        for (const block of blocks.slice(i, i + PORTION)) {
          const record: LandArea = isOwn ? block.record : { ...block.record, customer: 1 }
          try {
            // A failure is caught within the portion, so one bad block adds to leftOut and its
            // neighbour is still written.
            const written = transact(() => writeBlock({ ...block, record }, { asked: true, registered }))
            isAdded ||= !!isOwn && written.isAdded
            number++
            area += Number(record.VYMERA) || 0
          } catch (error) {
            console.warn(`The public land register's block ${record.IDDPB} is no field:`, String(error))
            leftOut++
          }
        }
      })
      await turn()
    }
    transact(markSteps)
    const typed = isAdded ? namesOfLand(await fieldsWithoutOutline(inTurns)) : ''
    // a block that has not come would seem to be lost
    const lost = isOwn && !isPartial && !leftOut ? await fieldsToMend([...registered]) : []
    const told = { ...(typed && { typed }), ...(lost.length && { lost }) }
    // -1 tells of an import that wrote nothing as well as of one that failed. Of three own blocks
    // with one refused, number is 2 and leftOut 1, and lost fields aren't looked for.
    return number ? { number, area: round(area, 2), leftOut, isPartial, ...told } : -1
  } catch (error) {
    console.error('The public land register:', error)
    return -1
  }
})
