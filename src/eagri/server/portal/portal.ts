import { Failure } from '../../../platform/data.ts'
import type { Reported } from '../../data/export/applications.ts'
import type { PFRefusal } from '../../data/export/importerApi.ts'
import type { RegistryUser } from '../../data/publicRegister.ts'
import type { SoilTests } from '../../data/portalAnswers.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import type { ParcelOverlap } from '../../data/schemas/landBlocks.ts'

/** What a farm signs in with at the agriculture ministry's portal. */
export interface PortalAccount {
  username: string
  /** Key of the web services. */
  key: string
  subjectId: string
}

/** What was sown on a block, as the farm has declared it. */
export interface DeclaredCrop {
  /** The same at every update. */
  id: string
  /** Code in the crop register. */
  crop: string
  from: Date
  /** Missing while nobody knows what follows. */
  to?: Date
}

/** A soil block as the portal gives it; its record holds the outline in national coordinates. */
export interface PortalBlock {
  record: LandArea
  /** All its versions, oldest first. */
  versions?: readonly LandArea[]
  /** What people call the place. */
  name?: string
  crops?: readonly DeclaredCrop[]
  /** Cadastral parcels under the block. */
  parcels?: readonly ParcelOverlap[]
}

/**
 * What a farm has put on its land, by the ways in which the portal joins it to what it has already. In all but the first
 * an application takes the place of those that were told of its `former` works. Without any application nothing is
 * replaced, only taken back.
 */
export interface ApplicationReport {
  /** 1 adds what is new; 2 also renews what it has; 3 replaces all of the time on the named blocks, 4 all of the year. */
  type: number
  from: Date
  to: Date
  applications: readonly Reported[]
  /** Works, and applications, that can't be told now: what the portal has of them is never replaced. */
  kept: readonly string[]
  /** Applications that no longer hold. All ways but the first remove them, wherever and whenever they were. */
  takenBack: readonly string[]
}

export interface ReportAnswer {
  /** Those that are new to the portal. */
  added: number
  /** Those that it has in another version, which it was not asked to renew. */
  unchanged: string[]
  /** Those that it has no more. */
  removed: string[]
  refused: PFRefusal[]
}

/** The land registry. `connection.ts` says who answers a farm. */
export interface Portal {
  /** Fails with a refusal when the account is not accepted. */
  check(account: PortalAccount): Promise<void>
  /** Ids of the blocks that the farm has now. */
  blockIds(account: PortalAccount): Promise<string[]>
  block(account: PortalAccount, id: string): Promise<PortalBlock>
  /** What the state has measured in the farm's soil. */
  soilTests(account: PortalAccount): Promise<SoilTests>
  /** Whether harmful organisms are reported in a cadastral area. */
  hasHarmfulOrganisms(cadastralCode: string): Promise<boolean>
  /** Sent once more, an application is the one that the portal has already. */
  report(account: PortalAccount, report: ApplicationReport): Promise<ReportAnswer>
  /** By business name, registration number or cadastral area; open to everybody. */
  search(text: string): Promise<RegistryUser[]>
  /** In part, when the register could not say what else he has. */
  blocksOf(registryUser: string): Promise<{ blocks: PortalBlock[]; isPartial?: boolean }>
}

/** Which part of the account is wrong; "general" when the portal itself is. */
export type AccountFault = 'username' | 'password' | 'missingWsKey' | 'subjectId' | 'general'

const reasons: Record<AccountFault, string> = {
  username: 'eagri.update.refused.username',
  password: 'eagri.update.refused.password',
  missingWsKey: 'eagri.update.refused.missingWsKey',
  subjectId: 'eagri.update.refused.subjectId',
  general: 'eagri.update.refused.general',
}

export const portalFailure = (fault: AccountFault) => new Failure(`error.${fault}`, reasons[fault])
