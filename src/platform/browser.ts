// What screens and stores use of the platform, beside `data.ts`.
export * from './accounts/browser/session.ts'
export { connected, type LinkStatus, linkStatus, type Subscription, subscribeByName } from './link/browser/link.ts'
export { type Following, useSubscription } from './link/browser/subscription.ts'
export { session } from './state/browser/dictionary.ts'
export { storageArea, type StorageArea } from './storage/browser/storage.ts'
