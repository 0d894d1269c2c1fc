import { pathFor } from '../../../platform/browser.ts'

/** What the owner of a sensor puts into his own page. */
export const embedText = (widgetId: string): string =>
  `<!-- ORVANA WIDGET -->
<iframe src="${location.origin}${pathFor('widget', { hash: widgetId })}" frameborder="0" width="100%" height="250"></iframe>`
