// What screens and stores use of the platform, beside `data.ts`.
import './settings/browser/settings.ts'
import './storage/browser/refused.ts'

export {
  loginToken,
  onUserChange,
  reconnect,
  resetPassword,
  signIn,
  signingIn,
  signingOut,
  signInWithToken,
  signOut,
  signUp,
  startSession,
  user,
  userId,
} from './accounts/browser/session.ts'
export {
  addAreas,
  type Area,
  area,
  type AreaRoute,
  areas,
  type DialogOptions,
  type DialogsOf,
  type Kept,
  type Question,
  type StoresOf,
  type MenuEntry,
} from './areas/browser/area.ts'
export {
  askToSignIn,
  currentRoute,
  go,
  goBack,
  goInstead,
  goPath,
  hasPage,
  isOpening,
  onRoute,
  openRouter,
  pathFor,
  setRouteParam,
  setRouteQuery,
} from './areas/browser/router.ts'
export { partsNeed, whenNeeded } from './areas/browser/whenNeeded.ts'
export { startMirror } from './documents/browser/mirror.ts'
export { openUploads } from './files/browser/upload.ts'
export { type BegunForm, keepBegun, useBegun } from './forms/browser/begun.ts'
export { takeAlong, written } from './forms/browser/takeAlong.ts'
export { type Answer, type Asked, type Latest, latest, useAnswer } from './forms/browser/latestAnswer.ts'
export { delay, failureText, heldUp, keptSince, type Saving, useSaving } from './forms/browser/saving.ts'
export { whenSettled } from './forms/browser/settled.ts'
export { itemProps } from './kit/browser/defaults.ts'
export {
  cancel,
  changeOf,
  correct,
  mendedReason,
  mendedSeed,
  openRoad,
  waitingChanges,
  idsIn,
  waitsForSignal,
} from './link/browser/calls.ts'
export {
  earlierRefused,
  holdsSecret,
  keepInHand,
  mergeEarlierIntoForm,
  settleChange,
  settleRefusal,
  wasSavedHere,
} from './link/browser/kept.ts'
export {
  connected,
  isBlank,
  isRemembering,
  type LinkStatus,
  linkStatus,
  rememberedAt,
  type Subscription,
  subscribeByName,
} from './link/browser/link.ts'
export { standsAfterAll } from './link/browser/waiting.ts'
export { revocable, stillRevocable } from './link/browser/revocable.ts'
export { type Following, useSubscription } from './link/browser/subscription.ts'
export { recall } from './memory/browser/memory.ts'
export { phone, type PhoneBridge } from './phone/browser/phone.ts'
export { isSample, serviceNow, servicesNow } from './services/browser/services.ts'
export { session } from './state/browser/dictionary.ts'
export { answered, put } from './store/browser/answers.ts'
export { act, commit, getterOf, type ModuleContext, stateOf } from './store/browser/modules.ts'
export { fieldPaths } from './store/browser/fieldPaths.ts'
export { loadFirstStores, loadStores, store } from './store/browser/store.ts'
export { storageArea, type StorageArea } from './storage/browser/storage.ts'
