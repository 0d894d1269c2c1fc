/** What a machine can be. */
export const MachinesTypes = {
  TYPE: {
    TRACTOR: 'tractor',
    CAR: 'car',
    TRUCK: 'truck',
    LOADER: 'loader',
    SELF_PROPELLED_MACHINE: 'self_propelled_machine',
    PLACE: 'place',
  },
  TYPES: [
    { value: 'tractor', text: 'Traktor' },
    { value: 'car', text: 'Osobní automobil' },
    { value: 'truck', text: 'Nákladní automobil' },
    { value: 'loader', text: 'Nakladač' },
    { value: 'self_propelled_machine', text: 'Samochodný stroj' },
    { value: 'place', text: 'Místo' },
  ],
} as const

/** What drives is what these do for the farm; to other machines the way to the field is no work. */
export const worksByDriving = (type: string | null | undefined): boolean =>
  type === MachinesTypes.TYPE.CAR || type === MachinesTypes.TYPE.TRUCK

export type MachineType = (typeof MachinesTypes.TYPE)[keyof typeof MachinesTypes.TYPE]
