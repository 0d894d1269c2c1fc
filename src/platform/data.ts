// What rules, records and computations use of the platform, in the browser and on the server alike.
export { type ChangedMeanwhile, edited, unchangedSince } from './conflicts/unchanged.ts'
export { deviceKey } from './devices/keys.ts'
export { collection, Collection, collections, type Cursor, type DocumentOf } from './documents/collection.ts'
export { idFrom, idTime, randomId } from './documents/ids.ts'
export { copy, matcher, only, same } from './documents/selector.ts'
export type { Document, Modifier, Options, Selector, Sort } from './documents/types.ts'
export {
  FileCollection,
  type FileMeta,
  type FileRights,
  LARGEST_FILE,
  type StoredFile,
  type Upload,
} from './files/files.ts'
export { Failure, refusal, unauthorized } from './methods/failure.ts'
export { addUnder } from './lists/lists.ts'
export { as, call, type Method, method, methods } from './methods/method.ts'
export { type Publication, publication, publications } from './methods/publication.ts'
export { afterCommit, currentCaller, findUser, newId } from './rights/caller.ts'
export {
  baseSecuredQuery,
  companyWiseIdQuery,
  owned,
  ownedAlive,
  ownedWhere,
  securityQueryWrapper,
} from './rights/owned.ts'
export * from './rights/permissions.ts'
export * from './rights/rights.ts'
export { cornersOf } from './schema/geometry.ts'
export * from './schema/schema.ts'
export { type ServiceState, type Source } from './services/services.ts'
export { type PublicSettings, publicSettings } from './settings/public.ts'
export { latinise, withoutMarks } from './texts/latinise.ts'
export * from './texts/texts.ts'
export {
  AccountsApi,
  hasProvedAddress,
  isNamedByOthers,
  letterBoxOf,
  letUsersWrite,
  reminderAddress,
  updateMe,
  Users,
} from './accounts/users.ts'
