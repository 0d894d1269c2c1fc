/*
 * Allows pages to load the chat and the news widget, each only where the public settings hold its
 * id. It runs once on import, so those settings must be filled by then.
 */
import { pagesMayLoad, settings } from '../../platform/server.ts'

const { chatId, newsId } = settings.public.helpDesk

if (chatId) {
  const cdn = 'https://*.intercomcdn.com'
  pagesMayLoad('script-src', 'https://widget.intercom.io', 'https://app.intercom.io', cdn)
  // The web socket is listed separately, because an https source does not cover wss.
  pagesMayLoad('connect-src', 'https://*.intercom.io', 'wss://*.intercom.io', 'https://uploads.intercomcdn.com')
  pagesMayLoad('img-src', cdn, 'https://*.intercomassets.com', 'https://*.intercomusercontent.com')
  pagesMayLoad('font-src', cdn)
  pagesMayLoad('frame-src', 'https://intercom-sheets.com', 'https://www.intercom-reporting.com')
}
if (newsId) {
  const news = 'https://*.getbeamer.com'
  for (const kind of ['script-src', 'connect-src', 'img-src', 'frame-src', 'font-src'] as const)
    pagesMayLoad(kind, news)
}
