/** What a page frame consists of. All frames are one component, so a change of the page keeps what both have. */
export interface Look {
  header?: 'farm' | 'navi'
  footer?: boolean
  /** White paper instead of the quiet background. */
  plain?: boolean
  dialogs?: boolean
  onboarding?: boolean
  /** Any site may show it, so it carries nothing of the program. */
  bare?: boolean
}

export const LOOKS = {
  layout: { header: 'farm', footer: true, dialogs: true },
  Darker_background_layout: { header: 'farm', dialogs: true, onboarding: true },
  Darker_navi_layout: { header: 'navi', dialogs: true, onboarding: true },
  Nofooter_layout: { header: 'farm', dialogs: true },
  Profile_layout: { header: 'farm', dialogs: true },
  Fullscreen_layout: { header: 'farm', dialogs: true },
  Fullscreen_navi_layout: { dialogs: true },
  Empty_layout: { plain: true, dialogs: true },
  Widget_layout: { bare: true },
} as const satisfies Record<string, Look>

export type LayoutName = keyof typeof LOOKS
