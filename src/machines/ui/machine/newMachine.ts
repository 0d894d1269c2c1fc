import { MachinesTypes, type MachineType } from '../../data/tables/machinesTypes.ts'

/** Where the colours of a track change, in km/h. */
export interface SpeedBand {
  speed: number
  color: string
}

/** What is slow for a car is fast for a tractor. */
const STEPS: { readonly [type in MachineType]?: readonly [number, number] } = {
  [MachinesTypes.TYPE.CAR]: [50, 90],
  [MachinesTypes.TYPE.TRUCK]: [50, 70],
}
export function usualSpeeds(type?: string | null): SpeedBand[] {
  const [faster, fastest] = STEPS[type as MachineType] ?? [30, 50]
  return [
    { speed: 0, color: '#00ff00' },
    { speed: faster, color: '#ffb52e' },
    { speed: fastest, color: '#ff0000' },
  ]
}

/** What a machine begins with, and what holds for one that lacks it. */
export const newMachine = () => ({
  enable_activities: true,
  only_transports: false,
  outdoor_parking: false,
  default_implement_type: 'soft',
  default_driver_type: 'soft',
  scout_min_activity_time: 600,
  scout_min_transport_time: 0,
  scout_completed_threshold: 95,
  new_activity_break_time: 1200,
  new_track_break_time: 180,
  show_notice_offline_time: 72,
  speed_categories: usualSpeeds(),
  track_arrow_spacing: 200,
  theme: { color: '#ffffff', dark: false },
})
