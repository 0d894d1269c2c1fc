/** Settings that every browser is told. */
export interface PublicSettings {
  /** The edition: "app", "city", "admin" or "navi". */
  instance: string
  /** "production", "staging" or "development". */
  environment: string
  contactNumber: string
  supportEmail: string
  termsUrl: string
  privacyUrl: string
  thumbsUrl: string
  pushEnabled: boolean
  /** With a key the map comes from Google, without one from our own engine. */
  googleMapsKey: string
  ui: { showFixedButtonItemsMaxCount: number; areaStoreDigits: number }
}
