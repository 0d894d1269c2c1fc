/*
 * Offers wheat's quality properties and their labels, and splits a label such as "Vlhkost [%]"
 * into name and unit. A crop counts when its name contains "pšenice" in any case; a missing name
 * doesn't.
 */
import { textTable } from '../../platform/data.ts'

const properties = ['moisture', 'go_test', 'sds_test', 'falling_number', 'volume_weight'] as const
export type QualityProperty = (typeof properties)[number]

/** "Vlhkost [%]" */
const keyToLabel = textTable('packages.product-quality.', properties)

/** Only wheat is bought by its quality here. */
const isCropWithQuality = (crop: string | null | undefined): boolean => !!crop?.toLowerCase().includes('pšenice')

/**
 * Without a bracket, `label` returns the whole text and `unit` an empty string; for "Vlhkost [%]"
 * the unit is "%".
 */
export const ProductQualityApi = {
  isCropWithQuality,
  // Spreads into a new array, so a caller that sorts or trims its result leaves the shared list
  // alone.
  getQualityProperties: (crop: string | null | undefined): QualityProperty[] =>
    isCropWithQuality(crop) ? [...properties] : [],
  keyToLabel: (name: QualityProperty): string => keyToLabel(name),
  label: (text: string): string => text.split('[')[0] ?? '',
  unit: (text: string): string => /\[([^\]]*)/.exec(text)?.[1] ?? '',
}
