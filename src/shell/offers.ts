// What other areas may use of the shell.
export { cachedCall, cachedCallPromise, clearCallCache, timeCachedCall } from './store/cachedCalls.ts'
export { $dialog, type DialogOptions } from './store/dialogs.ts'
export { getTranslationPlural } from './store/plurals.ts'
export { firstOpen, goHome, goToFirstPage, mayOpen } from './store/start.ts'
export { ClientStorage } from './store/storage.ts'
export { subsCache } from './store/subsCache.ts'
export { getAllActivityTypesOptions, loadUserActivitiesAsync } from './store/userActivities.ts'
