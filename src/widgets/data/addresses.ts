import { publicSettings } from '../../platform/data.ts'

/** Pages outside the program that screens point to; an empty one is not offered. */
export function addresses() {
  const [site] = /^https?:\/\/[^/]+/.exec(publicSettings.supportUrl) ?? []
  return {
    /** Short videos on the service's own site. */
    webinars: site ? `${site}/webinar/` : '',
    phoneApp: 'https://play.google.com/store/apps/details?id=cz.orvana.app&hl=cs',
    newerBrowser: 'https://browser-update.org/cs/update.html',
  }
}
