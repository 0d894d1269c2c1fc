import { pagesMayLoad, settings } from '../../platform/server.ts'
import type { HelpDeskSettings } from '../data/helpDesk.ts'

/** Settings of this area, from environment variables as all others. */
const env = process.env
const ids = (value: string | undefined) => (value ?? '').split(/[\s,]+/).filter(Boolean)

export const accountSettings = {
  /** Where error reports go. */
  developersEmail: env.DEVELOPERS_EMAIL || settings.public.supportEmail,
  /** The page that support mails name as the one where the request was written. */
  supportPage: settings.public.supportUrl || `${settings.rootUrl}/podpora`,
  /** User ids of those who repair devices. */
  serviceStaff: ids(env.SERVICE_STAFF),
}

/** Without its key a help service is not loaded, and its button is not there. */
export const helpDesk = {
  chatId: env.CHAT_WORKSPACE_ID || '',
  welcomeTour: Number(env.CHAT_WELCOME_TOUR || 0),
  newsId: env.NEWS_PRODUCT_ID || '',
} satisfies HelpDeskSettings

Object.assign(settings.public, { helpDesk })

if (helpDesk.chatId) {
  const cdn = 'https://*.intercomcdn.com'
  pagesMayLoad('script-src', 'https://widget.intercom.io', 'https://app.intercom.io', cdn)
  pagesMayLoad('connect-src', 'https://*.intercom.io', 'wss://*.intercom.io', 'https://uploads.intercomcdn.com')
  pagesMayLoad('img-src', cdn, 'https://*.intercomassets.com', 'https://*.intercomusercontent.com')
  pagesMayLoad('font-src', cdn)
  pagesMayLoad('frame-src', 'https://intercom-sheets.com', 'https://www.intercom-reporting.com')
}
if (helpDesk.newsId) {
  const news = 'https://*.getbeamer.com'
  for (const kind of ['script-src', 'connect-src', 'img-src', 'frame-src', 'font-src'] as const)
    pagesMayLoad(kind, news)
}
