import type { PublicSettings } from '../public.ts'

const said = document.querySelector<HTMLMetaElement>('meta[name="orvana-settings"]')?.content

/** What the server tells every page. */
export const publicSettings = JSON.parse(said ?? '{}') as PublicSettings
