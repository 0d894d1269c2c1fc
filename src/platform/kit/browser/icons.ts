import { h, shallowRef } from 'vue'
import type { IconProps, IconSet } from 'vuetify'
import { farmIcons } from './farm-icons.ts'
import first from './first-icons.json'

/** Names from an older icon font that some screens and records still give. */
const olderNames: Record<string, string> = {
  'arrows-alt': 'open_with',
  'battery-empty': 'battery_0_bar',
  'battery-quarter': 'battery_1_bar',
  'battery-half': 'battery_3_bar',
  'battery-three-quarters': 'battery_5_bar',
  'battery-full': 'battery_full',
  'chevron-left': 'chevron_left',
  'chevron-right': 'chevron_right',
  'circle-o-notch': 'refresh',
  magnet: 'attractions',
  pause: 'pause',
  play: 'play_arrow',
  'plus-circle': 'add_circle',
  stop: 'stop',
  'thermometer-half': 'thermostat',
  tint: 'water_drop',
}

const atHand: Record<string, string> = { ...first }
/** Those of the frame and of the pages that the program opens with; they come in one file with these. */
export async function loadFrameIcons(): Promise<void> {
  Object.assign(atHand, (await import('./frame-icons.json')).default)
}

const outlines = shallowRef<Record<string, string>>()
let asked = false
/** All others; the next page shows its own at once if they are here by then. */
export function loadIcons(): void {
  if (asked) return
  asked = true
  void import('./icons.json').then(
    icons => (outlines.value = icons.default),
    // the line was cut; the next icon that is drawn asks again
    () => (asked = false),
  )
}

function outline(name: string): string | undefined {
  if (atHand[name]) return atHand[name]
  loadIcons()
  const path = outlines.value?.[olderNames[name.replace(/^fa-/, '')] ?? name]
  if (import.meta.env.DEV && outlines.value && !path) {
    console.warn(`No icon "${name}": is it spelt right? Then draw it with node src/platform/kit/collect-icons.js`)
  }
  return path
}

function Drawing({ icon, tag, ...attrs }: IconProps) {
  const name = String(icon).trim()
  const lines = farmIcons[name]
  const picture = lines
    ? h('svg', { class: 'v-icon__svg farm-icon', viewBox: '0 0 24 24' }, h('path', { d: lines }))
    : h('svg', { class: 'v-icon__svg', viewBox: '0 0 256 256' }, h('path', { d: outline(name) }))
  return h(tag, attrs, [picture])
}

/** Icons by the names that screens and records use: "event", "add_circle", "icon-plodiny". */
export const icons: IconSet = { component: Drawing }
