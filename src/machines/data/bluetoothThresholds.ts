import { type Doc, unchangedSince } from '../../platform/data.ts'
import type { BluetoothSchema } from './schemas/machines.ts'

type Bluetooth = Doc<typeof BluetoothSchema>
type Thresholds = Record<string, number | undefined>

/** What counts for a chip that nobody has set apart. */
export const USUAL_THRESHOLD = 20

const single = ({ user_threshold, implement_threshold }: Bluetooth): Thresholds => ({
  user_threshold,
  implement_threshold,
})
const differing = (mine: Thresholds = {}, others: Thresholds = {}) =>
  Object.fromEntries(Object.entries(mine).filter(([key, value]) => value !== undefined && value !== others[key]))

/** What `settings` say otherwise than `others`: the new values one way round, the former ones the other. */
export const differingThresholds = (settings: Bluetooth, others: Bluetooth): Bluetooth => ({
  ...differing(single(settings), single(others)),
  user_thresholds: differing(settings.user_thresholds, others.user_thresholds) as Record<string, number>,
  implement_thresholds: differing(settings.implement_thresholds, others.implement_thresholds) as Record<string, number>,
})

/** The settings with these thresholds in place of their own. */
export const withThresholds = (settings: Bluetooth, changed: Bluetooth): Bluetooth => ({
  ...settings,
  ...changed,
  user_thresholds: { ...settings.user_thresholds, ...changed.user_thresholds },
  implement_thresholds: { ...settings.implement_thresholds, ...changed.implement_thresholds },
})

const inMap = (map: string, thresholds: Thresholds = {}) =>
  Object.entries(thresholds).map(([mac, threshold]) => [`${map}.${mac}`, threshold] as const)
const byPath = (settings: Bluetooth): Thresholds =>
  Object.fromEntries([
    ...Object.entries(single(settings)).filter(([, threshold]) => threshold !== undefined),
    ...inMap('user_thresholds', settings.user_thresholds),
    ...inMap('implement_thresholds', settings.implement_thresholds),
  ])

/** Two people may set the chips of one machine at a time, but not the same chip unawares. */
export function thresholdsUnchangedSince(
  _id: string,
  stored: Bluetooth,
  before: Bluetooth | undefined,
  wanted: Bluetooth,
): void {
  const former = byPath(before ?? {})
  const unset = Object.fromEntries(Object.keys(former).map(path => [path, USUAL_THRESHOLD]))
  unchangedSince({ _id, ...unset, ...byPath(stored) }, former, byPath(wanted))
}

/** Settings from thresholds by their paths, as a conflict tells them. */
export function fromPaths(thresholds: Readonly<Record<string, unknown>>): Bluetooth {
  const of = (map: string) =>
    Object.fromEntries(
      Object.entries(thresholds).flatMap(([path, threshold]) =>
        path.startsWith(`${map}.`) ? [[path.slice(map.length + 1), Number(threshold)]] : [],
      ),
    )
  const { user_threshold, implement_threshold } = thresholds as Thresholds
  return {
    ...(user_threshold !== undefined && { user_threshold }),
    ...(implement_threshold !== undefined && { implement_threshold }),
    user_thresholds: of('user_thresholds'),
    implement_thresholds: of('implement_thresholds'),
  }
}
