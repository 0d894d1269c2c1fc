/** What a page frame consists of. All frames are one component, so a change of the page keeps what both have. */
export interface Look {
  /** Class of what lies below the header. */
  main?: string
  header?: 'farm' | 'navi'
  footer?: boolean
  dialogs?: boolean
  onboarding?: boolean
  /** Any site may show it, so it carries nothing of the program. */
  bare?: boolean
}

const main = 'main__darker-background'

export const LOOKS = {
  layout: { main, header: 'farm', footer: true, dialogs: true },
  Darker_background_layout: { main, header: 'farm', dialogs: true, onboarding: true },
  Darker_navi_layout: { main, header: 'navi', dialogs: true, onboarding: true },
  Nofooter_layout: { main, header: 'farm', dialogs: true },
  Profile_layout: { main: 'profile-layout', header: 'farm', dialogs: true },
  // these two let the map behind them through
  Fullscreen_layout: { header: 'farm', dialogs: true },
  Fullscreen_navi_layout: { dialogs: true },
  Empty_layout: { main: 'main__empty', dialogs: true },
  Widget_layout: { bare: true },
} as const satisfies Record<string, Look>

export type LayoutName = keyof typeof LOOKS
