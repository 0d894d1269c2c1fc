/*
 * Draws map pins as SVG text and returns them as icons whose anchor is the tip of the pin.
 * `machineIcon` settles the online state first, then hands the same options to the drawing and to
 * `plateWidth`: the anchor is worked out from the plate's width, so both must measure alike.
 * Drawings count two units to a pixel, anchors count pixels.
 */
import { writeNumber } from '../../core/data/numbers.ts'
import { writeDate } from '../../core/data/dates.ts'
import { maps } from './maps.ts'
import { escapeMarkup, PLATE_FONT, svgAddress } from './textIcons.ts'

/**
 * Everything may be missing: without a type a tractor is drawn, without a speed 0 is written.
 */
export interface MachineRecord {
  name?: string
  /** "tractor", "car", "truck", "loader", "self_propelled_machine" or "place". */
  type?: string
  /**
   * Their names are listed while the machine is online; having at least one also raises the
   * plate's least width from 300 to 400 units.
   */
  devices?: { name?: string }[]
  last_record?: { speed?: number | string; local_date?: Date | string | null } | null
  isOnline?: () => boolean
}
/**
 * `noLegend` cancels `above`, and `above` wins over `before`.
 */
export interface MachineIconOptions {
  online?: boolean
  /** The pin alone. */
  noLegend?: boolean
  /** The plate stands before the pin, where the map ends behind it. */
  before?: boolean
  /** It lies over the pin, where the map is too narrow for both side by side. */
  above?: boolean
  /**
   * Enlarges the pin and paints it in the focus colour, even where `color` is given.
   */
  focus?: boolean
  color?: string
  withoutOnlineInfo?: boolean
  /**
   * Writes `speed` from these options, not the record's, at the height where the state stands
   * otherwise; `withoutOnlineInfo` clears that line for it.
   */
  showSpeed?: boolean
  speed?: number | string | undefined
}

const grey = 'rgb(117,117,117)'
const pinColour = { focus: 'rgb(200,68,41)', online: 'rgb(177,205,93)', offline: 'rgb(150,150,150)' }

/**
 * Glyphs use the units of the pin, which is 42 wide with its middle at 21, so they move and grow
 * with it.
 */
const tractor =
  '<circle cx="15" cy="27" r="5.5"/><circle cx="29" cy="29" r="3.5"/><path d="M11 12h9l2 7h8v6h-5l-2 2h-2a7 7 0 0 0-10-6z"/>'
const glyphs: Record<string, string> = {
  tractor,
  loader: tractor,
  self_propelled_machine: tractor,
  truck: '<path d="M8 14h15v13H8zM24 18h6l4 5v4H24z"/><circle cx="14" cy="29" r="3"/><circle cx="28" cy="29" r="3"/>',
  car: '<path d="M8 22l4-1 3-6h11l4 6 4 1v6H8z"/><circle cx="14" cy="28" r="3"/><circle cx="28" cy="28" r="3"/>',
  place: '<path d="M21 11 9 21h3v10h6v-7h6v7h6V21h3z"/>',
}

/** A pin for a machine with a plate that tells its name, speed and state. */
export function machineIcon(machine: MachineRecord, options: MachineIconOptions = {}): google.maps.Icon {
  // A `false` in the options counts as an answer; the machine is asked only when nothing is given.
  const online = options.online ?? machine.isOnline?.() ?? false
  const { focus = false, before, above, noLegend } = options
  const url = svgAddress(machineMarkup(machine, { ...options, online }))
  const plate = plateWidth(machine, { ...options, online }) / 2
  // The pin hangs centred below the plate: a plate of 300 units is 150 pixels wide, so the anchor
  // is at 75, and 40 pixels of plate plus 50 of pin make 90 down.
  if (above && !noLegend) return { url, anchor: new maps.Point(plate / 2, PLATE / 2 + (focus ? 55 : 50)) }
  const shift = before ? plate : 0
  // A plate before the pin pushes the tip right by its full width: 150 pixels give 175 instead of
  // 25.
  return { url, anchor: focus ? new maps.Point(27 + shift, 55) : new maps.Point(25 + shift, 50) }
}

/** A pin for several machines on one place. */
export function machinesIcon(count: number): google.maps.Icon {
  // The closing `</g>` after the number ends the group that `pin` leaves open.
  const markup =
    `<svg xmlns="http://www.w3.org/2000/svg" width="50" height="60" viewBox="0 0 100 120">${pin(pinColour.online)}` +
    `<text x="21" y="28" text-anchor="middle" font-size="20" font-weight="700" font-family="sans-serif" fill="rgb(60,60,60)">${count}</text></g></svg>`
  return { url: svgAddress(markup), anchor: new maps.Point(25, 50) }
}

/** The drawing of it is still open. */
const pin = (colour: string, left = 8, scale = 2, top = 0) =>
  `<g transform="translate(${left} ${top}) scale(${scale})">` +
  `<path fill="${colour}" d="M21 51C14 41 0 33 0 20a21 20 0 0 1 42 0c0 13-14 21-21 31z"/>` +
  `<path fill="rgb(255,255,255)" d="M21 46C15 37 3 31 3 20a18 17 0 0 1 36 0c0 11-12 17-18 26z"/>`

/** Its height, as all measures of the drawing two to a pixel. */
const PLATE = 80

function plateWidth(machine: MachineRecord, { noLegend, online }: MachineIconOptions): number {
  if (noLegend) return 0
  // A missing or empty name counts as 20 letters. Offline, 20 letters give 40 + 17 * 20 = 380
  // units, which devices raise to 400.
  const letters = (machine.name?.length || 20) + ownSpeed(machine, online).length
  return Math.max(40 + 17 * letters, machine.devices?.length ? 400 : 300)
}

function machineMarkup(machine: MachineRecord, options: MachineIconOptions): string {
  const { noLegend, focus, online, before } = options
  const above = options.above && !noLegend
  const box = plateWidth(machine, options)
  // Beside the plate the pin needs 110 units more; with `above` it needs height instead.
  const width = above ? box : box + 110
  const height = above ? 120 + PLATE : 120
  const colour = focus ? pinColour.focus : (options.color ?? (online ? pinColour.online : pinColour.offline))
  const scale = focus ? 2.2 : 2
  // An unknown type leaves the pin empty, unlike a missing one.
  const glyph = glyphs[machine.type ?? 'tractor'] ?? ''
  // `legend` draws from x 100 on, so -100 brings the plate to the left edge. With -9 it ends at
  // 76, just above the pin, which starts at 80.
  const plateAt = above ? '-100 -9' : before ? '-100 0' : '0 0'
  // Puts the tip, 21 units into the pin, under the plate's middle: 300 / 2 - 21 * 2 = 108.
  const pinLeft = above ? box / 2 - 21 * scale : before ? box + 8 : 8
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" width="${Math.round(width / 2)}" height="${height / 2}" viewBox="0 0 ${width} ${height}">` +
    (noLegend ? '' : `<g transform="translate(${plateAt})">${legend(machine, options, box)}</g>`) +
    pin(colour, pinLeft, scale, above ? PLATE : 0) +
    `<g fill="${focus ? pinColour.focus : grey}">${glyph}</g></g></svg>`
  )
}

function legend(machine: MachineRecord, options: MachineIconOptions, box: number): string {
  const { online, showSpeed, speed, withoutOnlineInfo } = options
  // Names are free text, and a bare `<` or `&` would break the SVG, so each line is escaped here.
  const line = (y: number, size: number, fill: string, text: string, font = 'Roboto, Arial, Helvetica') =>
    `<text x="110" y="${y}" font-size="${size}" font-family="${font}" fill="${fill}">${escapeMarkup(text)}</text>`
  const last = machine.last_record?.local_date
  // Without a date this is empty, and the `trim` below removes the blank left behind.
  const lastOnline = last ? writeDate(new Date(last), 'dd.MM.yyyy HH:mm:ss') : ''
  return [
    `<rect x="100" y="10" width="${box}" height="75" fill="white" fill-opacity="0.95" stroke="lightgrey"/>`,
    line(45, 26, 'rgb(90,90,90)', `${machine.name ?? ''}${ownSpeed(machine, online)}`, PLATE_FONT),
    showSpeed ? line(70, 18, 'rgb(90,90,90)', `${speedText(speed)} km/h`) : '',
    withoutOnlineInfo
      ? ''
      : online
        ? line(72, 22, 'rgb(0,130,0)', (machine.devices ?? []).map(({ name }) => name ?? '').join(', '))
        : line(70, 18, 'rgb(180,0,0)', `odhlášen ${lastOnline}`.trim()),
  ].join('')
}

/** What stands behind the name, a blank first. */
const ownSpeed = ({ type, last_record }: MachineRecord, online = false) =>
  online && type !== 'place' ? ` ${speedText(last_record?.speed)} km/h` : ''

/** Records hold speeds as numbers or as texts with a comma. */
function speedText(speed: number | string | undefined): string {
  // "7,5" becomes 7.5; what still is no number is written as 0.
  const value = Number(String(speed ?? 0).replace(',', '.'))
  return Number.isFinite(value) ? writeNumber(value, 1, 0) : '0'
}
