/*
 * Fills the shared settings object in place from JSON in the page's meta tag; without one it stays
 * empty.
 */
import { type PublicSettings, publicSettings } from '../public.ts'

const said = document.querySelector<HTMLMetaElement>('meta[name="orvana-settings"]')?.content

Object.assign(publicSettings, JSON.parse(said ?? '{}') as PublicSettings)
