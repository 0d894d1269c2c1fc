/** A crop that a field or group has, as its holder names it. */
export interface CropOption {
  value: string
  label: string
  /** Hectares. */
  covered_area?: number | undefined
}
