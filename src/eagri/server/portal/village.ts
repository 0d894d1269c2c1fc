/** A farm as the sample village's registry knows it. */
export interface VillageFarm {
  id: string
  /** What a farm signs in with beside its name and key. */
  subject: string
  name: string
  ic: string
}

export interface VillageBlock {
  id: string
  code: string
  square: string
  /** Position in the list of farms. */
  farm: number
  name: string
  /** Permanent grassland; the rest is ploughed. */
  grass: boolean
  area: number
  /** Code, name and hectares of the cadastral areas that it lies in. */
  districts: readonly (readonly [code: string, name: string, hectares: number])[]
  perimeter: number
  /** Metres to the nearest water. */
  water: number
  height: number
  slope: number
  soil: string
  /** Where in the crop rotation the block is in the year 2000. */
  step: number
  /** In national coordinates. */
  outline: string
}

export interface Village {
  farms: readonly VillageFarm[]
  blocks: readonly VillageBlock[]
}
