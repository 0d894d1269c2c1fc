import { publicSettings } from '../../platform/data.ts'

export interface HelpDeskSettings {
  /** Workspace of the help-desk chat. */
  chatId: string
  /** The chat's tour for newcomers. */
  welcomeTour: number
  /** The product whose news are announced. */
  newsId: string
}

export const helpDeskSettings = (): HelpDeskSettings =>
  (publicSettings as { helpDesk?: HelpDeskSettings }).helpDesk ?? { chatId: '', welcomeTour: 0, newsId: '' }
