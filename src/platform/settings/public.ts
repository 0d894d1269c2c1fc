/** Settings that every browser is told; each side fills them in when it starts. */
export interface PublicSettings {
  /** The edition: "app", "city", "admin", "navi", or "global" without the Czech registries. */
  instance: string
  /** "production", "staging" or "development". */
  environment: string
  contactNumber: string
  supportEmail: string
  supportUrl: string
  /** Short videos for farmers, the app in its store, and where an old browser is renewed; an empty one isn't offered. */
  webinarsUrl: string
  phoneAppUrl: string
  /** The same on the map, beside the work that each shows. */
  fieldVideos: { fieldSplit: string; fieldEdit: string; fieldEdit2: string }
  /** The package of the field navigation's app; without one the phone's menu doesn't offer it. */
  naviPackage: string
  newerBrowserUrl: string
  termsUrl: string
  /** What the cadastral office charges; without it the consent names the list only. */
  cadastrePricesUrl: string
  privacyUrl: string
  /** The console of those who run the service. */
  adminUrl: string
  thumbsUrl: string
  /** The page of a map service that shows a place. */
  mapSearchUrl: string
  /** Where a farm gets GPS units; an empty one isn't offered. */
  gpsOfferUrl: string
  /** A help service whose key is empty is not loaded, and its button is not there. */
  helpDesk: {
    /** Workspace of the help-desk chat. */
    chatId: string
    /** The chat's tour for newcomers. */
    welcomeTour: number
    /** The product whose news are announced. */
    newsId: string
  }
  /** Addresses of scripts from elsewhere; one that is empty is not loaded. */
  scripts: { tracker: string; analytics: string; errorMonitor: string }
  pushEnabled: boolean
  /** With a key the map comes from Google, without one from our own engine. */
  googleMapsKey: string
  /** The instance at Sentinel Hub that draws satellite layers; without one they are not offered. */
  sentinelInstance: string
  /** Milliseconds: when a silent GPS unit counts as offline, and how often the screens look at that. */
  tracker: { onlineTimeout: number; checkTimeout: number }
  ui: { showFixedButtonItemsMaxCount: number; areaStoreDigits: number }
}

export const publicSettings = {} as PublicSettings
