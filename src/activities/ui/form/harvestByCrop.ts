import { computed, inject, type InjectionKey, provide, type Ref, ref } from 'vue'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { act, getterOf, stateOf } from '../../../platform/browser.ts'
import { nameOfField } from '../../data/fieldName.ts'
import { ofEachPiece } from '../../data/joiningRules.ts'
import { typedLand } from '../../store/getters.ts'
import type { LandAreaRow, WorkingCopy } from '../../store/workingCopy.ts'
import { cropsOfWork, editedActivity } from '../editedActivity.ts'

// A record has one product, and each crop its own card: what was harvested of two crops is written down as two works.

interface HarvestedCrop {
  id: string
  name: string
  rows: LandAreaRow[]
}

/** Fields by what grew there; those of which nobody knows it go with the first. */
export const harvestedCrops = computed((): HarvestedCrop[] => {
  const { activity_type, land_areas = [] } = editedActivity()
  if (activity_type !== ActivityType.HARVESTING || getterOf('activitiesStore/isBulkMode')) return []
  const crops = new Map<string, HarvestedCrop>()
  const unknown: LandAreaRow[] = []
  for (const row of land_areas) {
    const crop = stateOf('activitiesStore').fieldCrops[row.land_area_id ?? '']
    if (!crop) unknown.push(row)
    else if (crops.has(crop.crop_id)) crops.get(crop.crop_id)!.rows.push(row)
    else crops.set(crop.crop_id, { id: crop.crop_id, name: crop.crop_name ?? '', rows: [row] })
  }
  const [first, ...others] = crops.values()
  return first ? [{ ...first, rows: [...first.rows, ...unknown] }, ...others] : []
})

/** Whether nothing is recorded on any of the fields, so that only its people know what was harvested. */
export const grewUnrecorded = computed((): boolean => {
  const { land_areas = [], from_date, to_date } = editedActivity()
  // without a signal the device alone may know
  const isKnownHere = ({ land_area_id: id }: LandAreaRow) =>
    !!id &&
    FieldCrops.findByLandAreaIdWithGroups(id, from_date ?? undefined, to_date ?? undefined)
      .fetch()
      .some(crop => crop.crop_id)
  return !cropsOfWork.value.length && !land_areas.some(isKnownHere)
})

/** "Ječmen jarní (Klínek)" */
export function cropWithFields({ name, rows }: HarvestedCrop): string {
  const fields = rows.flatMap(({ land_area_id: id }) => (id ? nameOfField(Fields.findOne(id) ?? {}) || [] : []))
  return fields.length ? `${name} (${fields.join(', ')})` : name
}

/** The fields of the other crops, which are written down as soon as this work is saved. */
type Waiting = Ref<{ rows: LandAreaRow[]; names: string }>
const key: InjectionKey<Waiting> = Symbol('other crops')
const nothing = () => ref({ rows: [] as LandAreaRow[], names: '' })
export function provideOtherCrops(): Waiting {
  const waiting = nothing()
  provide(key, waiting)
  return waiting
}
export const useOtherCrops = (): Waiting => inject(key, nothing, true)

/** Leaves the first crop in this work. */
export function keepFirstCrop(waiting: Waiting): void {
  const others = harvestedCrops.value.slice(1)
  const rows = others.flatMap(crop => crop.rows)
  waiting.value = { rows: [...waiting.value.rows, ...rows], names: others.map(cropWithFields).join(', ') }
  const left = new Set(rows.map(row => row.land_area_id))
  const kept = (editedActivity().land_areas ?? []).filter(row => !left.has(row.land_area_id))
  void act('activitiesStore/chooseFields', typedLand(kept))
}

/** The next work: the same people and machines went on where they had ended. */
export function nextHarvest(work: WorkingCopy, land_areas: LandAreaRow[]): WorkingCopy {
  const came = { from_date: work.to_date, to_date: work.to_date }
  return {
    ...ofEachPiece(work),
    ...came,
    told: { came, as: 'planned', at: new Date(), facts: [] },
    land_areas,
    inputs: [],
    activity_data: { yield_unit: work.activity_data?.yield_unit },
  }
}
