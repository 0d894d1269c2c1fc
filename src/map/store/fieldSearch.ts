import { effectScope, watchEffect } from 'vue'
import { endOfDay } from '../../core/data/dates.ts'
import { writeNumber } from '../../core/data/numbers.ts'
import { FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { type Field, FieldsApi } from '../../fields/data/fields.ts'
import { latinise } from '../../platform/data.ts'
import { subsCache } from '../../shell/offers.ts'
import { staticMapFactory } from '../library/staticMap.ts'
import { escapeMarkup } from '../library/textIcons.ts'
import type { FieldOnMap } from './screen.ts'

export interface MapSearch {
  search?: string | undefined
  validIn: Date
  limit: number
  skip: number
}

export interface FieldSearchResult {
  _id: string
  /** A small picture of the outline in the colour of its crop. */
  url: string
  size: number | undefined
  /** Markup: hectares and the name, which is escaped. */
  title: string
  name: string
  /** Code and square of the soil block. */
  headline: string
  /** The district. */
  subtitle: string
  /** It was only written down; pressed, it is drawn. */
  isUndrawn: boolean
  /** The land is a customer's, which has a layer of its own. */
  isCustomers: boolean
}
export interface FieldSearchPage {
  items: FieldSearchResult[]
  /** Of all pages together. */
  allCount: number
}

export const newSearch = (search = '', validIn = new Date()): MapSearch => ({ search, validIn, limit: 1000, skip: 0 })

/** Fields by a part of their name, block code or district, as lists beside the map show them. */
export async function loadMapSearchResults(asked: MapSearch): Promise<FieldSearchPage | undefined> {
  const { search, ...others } = asked
  const answer = await FieldsApi.getFieldsFilteredList.call({ ...others, ...(search && { search }) })
  if (!answer?.fields) return undefined
  subsCache.addFieldToSubscription(answer.fields.map(({ _id }) => _id))
  await arrived(subsCache.subscribe(FieldCropsApi.PUB.FIELDS_ALL_LIST.name, undefined, undefined, endOfDay(new Date())))
  const crops = FieldCrops.currentCrops(new Date())
  return {
    items: answer.fields.map(field => resultOf(field, crops.get(field._id)?.crop_id)),
    allCount: answer.allCount,
  }
}

/** The same among fields that are known here. */
export function searchAmong(fields: Iterable<FieldOnMap>, { search = '' }: MapSearch): FieldSearchPage {
  const wanted = latinise(search)
  const items = [...fields]
    .map(field => resultOf(field, field.fieldCrop?.crop_id))
    .filter(({ name, headline, subtitle }) => [name, headline, subtitle].some(text => latinise(text).includes(wanted)))
    .sort((one, other) => one.name.localeCompare(other.name, 'cs'))
  return { items, allCount: items.length }
}

/** Nobody waits for colours longer than a moment. */
function arrived({ ready }: { ready: () => boolean }): Promise<void> {
  return new Promise(resolve => {
    const done = () => {
      clearTimeout(timer)
      scope.stop()
      resolve()
    }
    const timer = setTimeout(done, 3000)
    const scope = effectScope(true)
    scope.run(() => watchEffect(() => ready() && queueMicrotask(done)))
  })
}

function resultOf(
  { _id, name = '', size, polygon, land_area }: Field,
  crop_id: string | number = 0,
): FieldSearchResult {
  const { ZKOD, CTVEREC, district } = land_area ?? {}
  return {
    _id,
    url: staticMapFactory({ coordinates: polygon?.coordinates ?? [], width: 90, height: 90, crop_id }),
    size,
    title: `<strong>${writeNumber(size ?? 0)}</strong> <small>ha</small> ${escapeMarkup(name)}`,
    name,
    headline: [ZKOD, CTVEREC].filter(Boolean).join(' '),
    subtitle: district?.KUNAZEV ?? '',
    isUndrawn: !polygon,
    isCustomers: !!land_area?.customer,
  }
}
