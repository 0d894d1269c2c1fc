import type { Land } from '../../core/data/geometry/index.ts'

/** What is written on a field. */
export interface LabelTexts {
  /** Hectares. */
  fieldSize?: number | string | undefined
  fieldName?: string | undefined
  fieldCode?: string | undefined
  fieldSquare?: string | undefined
  cropName?: string | undefined
  cropVariety?: string | undefined
}

/** What controls ask of the farm's records, which are no business of theirs. */
export interface FarmKnowledge {
  isLayerOn(layer: string): boolean
  labelsOf(
    fieldIds: string[],
    day: Date,
  ): Promise<readonly { fieldId: string; texts: LabelTexts; land: Land | null | undefined }[]>
}

/** Until somebody has said what he knows, a field is an outline and no more. */
export let farm: FarmKnowledge = { isLayerOn: () => false, labelsOf: async () => [] }

export function knowFarm(knowledge: FarmKnowledge): void {
  farm = knowledge
}
