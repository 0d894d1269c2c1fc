/*
 * Answers the crop plan's request for fields with a slimmer copy of each filtered field, down to
 * what the plan's type holds.
 */
import { largest, listed } from '../../core/data/registry.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { answer } from '../../platform/server.ts'
import { CropPlanApi, type PlanField } from '../data/cropPlan.ts'

interface Overlap {
  KUNAZEV?: string
  VYMPREKRYV?: string
}

answer(CropPlanApi.fields, filters =>
  FieldsApi.getFieldsFiltered
    .here(filters)
    .map(({ _id, name, size, valid_from, valid_to, parcel, land_area }): PlanField => {
      const { ZKOD, CTVEREC, district, PREKRYVKATUZE } = land_area ?? {}
      // Of all overlaps only the largest is passed on, and only its name; with none, the key is
      // left out altogether.
      const area = largest(listed(PREKRYVKATUZE as Overlap[] | undefined))
      return {
        ...{ _id, name, size, valid_from, valid_to },
        imported: !!parcel,
        land_area: {
          ...{ ZKOD, CTVEREC },
          district: { KUNAZEV: district?.KUNAZEV },
          ...(area && { PREKRYVKATUZE: [{ KUNAZEV: area.KUNAZEV }] }),
        },
      }
    }),
)
