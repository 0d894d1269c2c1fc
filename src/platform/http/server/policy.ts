import { settings } from '../../settings/server/settings.ts'

/** What pages may load, by kind; each area names the outside places that its screens need. */
const sources = {
  'default-src': ["'self'"],
  'script-src': ["'self'"],
  // the component kit and the map set sizes and places on elements
  'style-src': ["'self'", "'unsafe-inline'"],
  'img-src': ["'self'", 'data:', 'blob:'],
  'font-src': ["'self'", 'data:'],
  'connect-src': ["'self'"],
  'worker-src': ["'self'", 'blob:'],
  'frame-src': ["'self'", 'blob:'],
  'object-src': ["'none'"],
  'base-uri': ["'self'"],
  'form-action': ["'self'"],
}

export function pagesMayLoad(kind: keyof typeof sources, ...from: string[]): void {
  sources[kind].push(...from)
}

const WIDGET = /^\/widget\/[\w-]+\/?(\?|$)/

/** Any site may show the public widget in a frame, and nothing else. */
export function policyFor(path: string): string {
  const frames = WIDGET.test(path) ? '*' : "'none'"
  const rules = [
    ...Object.entries(sources).map(([kind, from]) => `${kind} ${from.join(' ')}`),
    `frame-ancestors ${frames}`,
  ]
  if (settings.rootUrl.startsWith('https:')) rules.push('upgrade-insecure-requests')
  return rules.join('; ')
}
