/** What the phone app can do beyond a browser. Its shell puts its own bridge in place of this one. */
export interface PhoneBridge {
  /** The page runs inside the phone app. */
  readonly isApp: boolean
  readonly platform: 'android' | 'ios' | 'browser'
  /** Saves data into the app's folder and opens it with the app for its type. */
  saveAndOpen(data: Blob, name: string): Promise<void>
  /** Whether the app of this package is installed. */
  isInstalled(packageId: string): Promise<boolean>
  launch(packageId: string): Promise<void>
  /** Registers the device for notices; the token goes to the server. */
  onPushToken(told: (token: string) => void): void
  onPause(told: () => void): void
  onResume(told: () => void): void
}

const browser: PhoneBridge = {
  isApp: false,
  platform: 'browser',
  async saveAndOpen(data, name) {
    const link = document.createElement('a')
    link.href = URL.createObjectURL(data)
    link.download = name
    link.click()
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  },
  isInstalled: () => Promise.resolve(false),
  launch: () => Promise.reject(new Error('Only the phone app starts other apps')),
  onPushToken() {},
  onPause: told => document.addEventListener('visibilitychange', () => document.hidden && told()),
  onResume: told => document.addEventListener('visibilitychange', () => !document.hidden && told()),
}

export const phone: PhoneBridge = (globalThis as { orvanaPhone?: PhoneBridge }).orvanaPhone ?? browser
