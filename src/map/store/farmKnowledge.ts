/*
 * Answers what the map asks about fields from the farm's own records: for given ids and a day it
 * fetches the fields with their crops and turns each into label texts beside its outline.
 */
import { fieldQuestions, type FieldWithCrop } from '../../fields/data/fieldQuestions.ts'
import type { FarmKnowledge, LabelTexts } from '../library/farm.ts'
import { noName } from '../library/fieldLabels.ts'
import { hectaresShown } from './fieldSource.ts'
import { isLayerOn } from './layerSwitches.ts'

/**
 * An empty name falls back as a missing one does; without a soil block or crop those texts stay
 * undefined, and of several varieties just the first is taken.
 */
const textsOf = (field: FieldWithCrop, day: Date): LabelTexts => ({
  fieldName: field.name || noName(),
  fieldSize: hectaresShown(field, day),
  fieldCode: field.land_area?.ZKOD,
  fieldSquare: field.land_area?.CTVEREC,
  cropName: field.fieldCrop?.crop_name,
  cropVariety: field.fieldCrop?.varieties?.[0]?.variety,
})

/** What the farm's records tell the map, whichever page has opened it. */
export const farmKnowledge: FarmKnowledge = {
  isLayerOn,
  async labelsOf(fieldIds, day) {
    const fields = await fieldQuestions.getByIds.call(fieldIds, day)
    return fields.map(field => ({ fieldId: field._id, texts: textsOf(field, day), land: field.polygon }))
  },
}
