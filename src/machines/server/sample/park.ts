/*
 * Holds the plain data of the sample farm: its implements, its machines and forty more tractors
 * for the large sample. Position matters, since the sample stores it as the order and gives the
 * first machine a default implement and the second a default driver. The generated tractors
 * continue the numbering: the first is č. 2 with UKAZKA-7, registration 3J1 2000 and an inspection
 * 20 days overdue, the last č. 41 with UKAZKA-46, 3J1 3443 and 331 days left. Tracker ids must
 * stay distinct over both machine lists, which are joined for the large sample.
 */
import type { Input } from '../../../platform/data.ts'
import type { MImplementsSchema } from '../../data/schemas/implements.ts'
import type { MachinesSchema } from '../../data/schemas/machines.ts'

/**
 * Every field of the schema's input becomes optional except the name, which is taken out and added
 * back as required.
 */
type Given<S extends typeof MachinesSchema | typeof MImplementsSchema> = Omit<Partial<Input<S>>, 'name'> & {
  name: string
}

/**
 * The type of activity is required here on top of the name. Types and widths recur in the
 * machines' norms: the Podmítač has tilling_1 and 4.5, as does the first norm of the Forterra. An
 * entry without a tracker_id gets no identification device.
 */
export const implementsOfFarm: (Given<typeof MImplementsSchema> & { activity_type: string })[] = [
  { name: 'Podmítač Farmet Triolent 450', activity_type: 'tilling_1', width: 4.5, tracker_id: 'C4:7C:8D:00:00:01' },
  { name: 'Pluh Ross 5+1', activity_type: 'tilling_2', width: 2.4, tracker_id: 'C4:7C:8D:00:00:02' },
  { name: 'Válce Cambridge 6 m', activity_type: 'tilling_8', width: 6 },
  { name: 'Secí stroj Falcon 4', activity_type: 'planting', width: 4, tracker_id: 'C4:7C:8D:00:00:03' },
  // chemicals go through it, so it is tested every three years
  { name: 'Postřikovač Napa 24', activity_type: 'spraying', width: 24, tracker_id: 'C4:7C:8D:00:00:04', volume: 2.8 },
  {
    name: 'Rozmetadlo hnojiv MX 24',
    activity_type: 'fertilizing',
    width: 24,
    load_weight: 2800,
    tracker_id: 'C4:7C:8D:00:00:05',
  },
  { name: 'Rozmetadlo hnoje RUR 10', activity_type: 'fertilizing', width: 8, load_weight: 10_000 },
  { name: 'Žací stroj ZTR 310', activity_type: 'cutting', width: 3.1 },
  { name: 'Obraceč píce 770', activity_type: 'turning', width: 7.7 },
  { name: 'Shrnovač píce 420', activity_type: 'mturning', width: 4.2 },
  { name: 'Lis na kulaté balíky', activity_type: 'pressing', width: 2.1 },
  { name: 'Vlek BSS 14 t', activity_type: 'moving', registration: '1J0 4417', load_weight: 14_000 },
]

/** Days from now until the inspection; one is over, and the list must show it. */
export type Due = { due?: number }

/**
 * Both numbers are plain, so the compiler won't notice them swapped: norm('tilling_1', 8, 4.5)
 * means a consumption of 8 at a width of 4.5.
 */
const norm = (activity_type: string, consumption: number, aggregation_width: number) => ({
  activity_type,
  consumption,
  aggregation_width,
})

/**
 * One array shared by several machines and all the generated tractors, so a change here reaches
 * each of them.
 */
const bySpeed = [
  { speed: 0, color: '#2e7d32' },
  { speed: 15, color: '#ef6c00' },
  { speed: 40, color: '#c62828' },
]

/**
 * The due days are turned into an inspection date and not stored themselves. Only the loader parks
 * outdoors, so it alone gets a guard, and the car, having no tracker_id, gets neither a tracker
 * record nor a history.
 */
export const machinesOfFarm: (Given<typeof MachinesSchema> & Due)[] = [
  {
    name: 'Zetor Forterra 135',
    registration: '2J1 5520',
    tracker_id: 'UKAZKA-1',
    transport_fuel_consumption: 34,
    fuel_cons: [norm('tilling_1', 8, 4.5), norm('planting', 6.5, 4), norm('cutting', 5, 3.1)],
    speed_categories: bySpeed,
    theme: { color: '#2e7d32', dark: true },
    due: 41,
  },
  {
    name: 'Zetor Crystal 170',
    registration: '2J4 1093',
    tracker_id: 'UKAZKA-2',
    transport_fuel_consumption: 42,
    fuel_cons: [norm('tilling_2', 21, 2.4), norm('tilling_1', 7.5, 4.5), norm('spraying', 1.3, 24)],
    speed_categories: bySpeed,
    theme: { color: '#1565c0', dark: true },
    due: 262,
  },
  {
    name: 'Zetor Proxima 90',
    registration: '1J8 7731',
    tracker_id: 'UKAZKA-3',
    transport_fuel_consumption: 24,
    fuel_cons: [norm('turning', 2.4, 7.7), norm('mturning', 2.6, 4.2), norm('fertilizing', 1.6, 24)],
    speed_categories: bySpeed,
    theme: { color: '#6a1b9a', dark: true },
    due: -12,
  },
  {
    name: 'Sklízecí mlátička Tucano 320',
    type: 'self_propelled_machine',
    registration: 'J01 2210',
    tracker_id: 'UKAZKA-4',
    fuel_cons: [norm('harvesting', 16, 5.4)],
    theme: { color: '#ef6c00', dark: true },
    due: 180,
  },
  {
    name: 'Nakladač Manitou MLT 735',
    type: 'loader',
    tracker_id: 'UKAZKA-5',
    outdoor_parking: true,
    theme: { color: '#f9a825', dark: false },
    due: 90,
  },
  {
    name: 'Tatra Phoenix 6x6',
    type: 'truck',
    registration: '3J2 8814',
    tracker_id: 'UKAZKA-6',
    only_transports: true,
    transport_fuel_consumption: 28,
    theme: { color: '#455a64', dark: true },
    due: 23,
  },
  { name: 'Škoda Yeti', type: 'car', registration: '4J7 3302', transport_fuel_consumption: 6.8, due: 511 },
]

/** A farm of 600 fields has as many tractors as a village has people. */
export const tractorsOfLargeFarm = Array.from({ length: 40 }, (_, i) => ({
  outdoor_parking: false,
  name: `Zetor Crystal 170 č. ${i + 2}`,
  registration: `3J1 ${2000 + 37 * i}`,
  tracker_id: `UKAZKA-${i + 7}`,
  transport_fuel_consumption: 42,
  fuel_cons: [norm('tilling_2', 21, 2.4), norm('tilling_1', 7.5, 4.5), norm('spraying', 1.3, 24)],
  speed_categories: bySpeed,
  due: 9 * i - 20,
}))
