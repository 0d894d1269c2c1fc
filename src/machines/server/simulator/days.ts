import type { Polygon, Position } from 'geojson'
import { oturf } from '../../../core/data/geometry/index.ts'
import type { Report } from '../units/receive.ts'
import type { Habits } from './fleet.ts'
import { fieldWay, placeAt, road, type Way, wayOf } from './ways.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** A part of a day: a machine goes some metres along a way, or stands where it is. */
export interface Leg {
  from: number
  to: number
  way: Way
  /** Metres from the beginning of the way at which the part begins. */
  start: number
  /** km/h; 0 while it stands with the engine running. */
  speed: number
}

/** The farm as machines know it. */
export interface Ground {
  yard: Position
  fields: readonly Polygon[]
}

/** From 0 to 1, always the same for the same text: a day comes out alike after each restart. */
export function chance(text: string): number {
  let hash = 2_166_136_261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16_777_619)
  hash = Math.imul(hash ^ (hash >>> 15), 2_246_822_519)
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32
}

/** Nobody unfolds an implement for less than half an hour of work. */
function worthwhile(fields: readonly Polygon[], { width, pace }: Habits): readonly Polygon[] {
  if (!width || !pace) return fields
  const least = (width * pace * 1000) / 2
  const large = fields.filter(field => oturf.area(field) >= least)
  return large.length ? large : fields
}

/** What a machine does on the day that begins then: from field to field, or back and forth with loads. */
export function dayOfWork(habits: Habits, { yard, ...farm }: Ground, midnight: number): Leg[] {
  const fields = worthwhile(farm.fields, habits)
  const legs: Leg[] = []
  let now = midnight + habits.from * HOUR
  const end = midnight + habits.to * HOUR
  const first = Math.floor(chance(`${habits.unit} ${midnight}`) * fields.length)
  let place = yard

  const go = (way: Way, speed: number, until = end): void => {
    for (let start = 0; start < way.length && now < until;) {
      // somebody looks after the implement, or eats what he has brought along
      const left = Math.ceil(((way.length - start) / speed) * 3600)
      const to = Math.min(until, now + 110 * MINUTE, now + left)
      legs.push({ from: now, to, way, start, speed })
      start += ((to - now) / 1000) * (speed / 3.6)
      now = to
      place = placeAt(way, start)
      if (start < way.length) stand((3 + 12 * chance(`${now}`)) * MINUTE)
    }
  }
  const stand = (duration: number): void => {
    legs.push({ from: now, to: now + duration, way: wayOf([place]), start: 0, speed: 0 })
    now += duration
  }

  // a field is worked once, and loads are fetched from wherever they are
  const most = habits.width ? fields.length : 40
  for (let i = first; fields.length && i < first + most; i++) {
    const field = fields[i % fields.length]!
    const { width, pace, market } = habits
    const way = width ? fieldWay(field, width) : undefined
    const entrance = way?.points[0] ?? (market ? townAt(yard, market) : undefined) ?? field.coordinates[0]?.[0] ?? yard
    const home = Math.ceil((road(entrance, yard).length / habits.road) * 3600)
    if (now + 2 * home + 10 * MINUTE > end) break
    go(road(place, entrance), habits.road)
    if (way && pace) {
      stand((4 + 12 * chance(`fill ${now}`)) * MINUTE)
      go(way, pace, end - home - 2 * MINUTE)
    } else {
      stand((25 + 35 * chance(`load ${now}`)) * MINUTE)
      go(road(place, yard), habits.road)
      stand((25 + 35 * chance(`unload ${now}`)) * MINUTE)
    }
  }
  if (place !== yard) go(road(place, yard), habits.road, Infinity)
  return legs
}

/** A town to the north-east, where grain is bought and goods are fetched. */
const townAt = ([lng = 0, lat = 0]: Position, kilometres: number): Position => [
  lng + kilometres / 101,
  lat + kilometres / 157,
]

/**
 * Milliseconds between two reports: moving, standing with the engine on, and switched off. A unit that reports as it
 * should never counts as offline, also when a report of it comes late.
 */
export const EVERY = { moving: 5000, standing: 15_000, parked: 2 * MINUTE }

/** Hours that one man drives in a day, at most. */
export const SHIFT = 10

/** What the unit reports at this moment, if it does. */
export function reportAt(habits: Habits, legs: readonly Leg[], { yard }: Ground, time: number): Report | undefined {
  const leg = legs.find(({ from, to }) => from <= time && time < to)
  const every = leg ? (leg.speed ? EVERY.moving : EVERY.standing) : EVERY.parked
  if (time % every) return undefined
  const { unit, chips = [], fob, shift = 0 } = habits
  const place = leg ? placeAt(leg.way, leg.start + ((time - leg.from) / 1000) * (leg.speed / 3.6)) : yard
  const [lng = 0, lat = 0] = place
  const wave = (minutes: number) => Math.sin((time / MINUTE / minutes) * 2 * Math.PI)
  // now and then a wood or a hall lies between the unit and the sky
  const isHidden = time % (10 * MINUTE) < 1.5 * MINUTE && chance(`${unit} ${Math.floor(time / MINUTE / 10)}`) < 0.02
  const hours = new Date(time).getHours()
  const near = fob && (hours - shift + 24) % 24 < SHIFT ? [...chips, fob] : chips
  return {
    unit,
    time: new Date(time),
    ...(!isHidden && { lat, lng }),
    speed: leg?.speed ? Math.round(leg.speed * (1 + 0.06 * wave(2.3)) * 10) / 10 : 0,
    alt: Math.round(480 + 900 * Math.sin(lat * 90) * Math.cos(lng * 70) * 0.05),
    accel: leg?.speed ? Math.round(8 + 2 * wave(1.7)) : 0,
    satellites: isHidden ? 2 : Math.round(11 + 2 * wave(7)),
    ...(leg && {
      engine: {
        rpm: leg.speed ? Math.round(1650 + 150 * wave(1.3)) : 850,
        temperature: Math.round(86 + 3 * wave(11)),
        fuel: Math.round((320 - ((hours + 18) % 24) * 9) * 10) / 10,
      },
      chips: near.map(mac => ({ mac, signal: Math.round(52 + 6 * wave(3.1)) })),
    }),
  }
}
