import { writeNumber } from '../../core/data/numbers.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Field, FieldsApi } from '../../fields/data/fields.ts'
import { subsCache } from '../../shell/offers.ts'
import { staticMapFactory } from '../library/staticMap.ts'
import { escapeMarkup } from '../library/textIcons.ts'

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
  return { items: answer.fields.map(resultOf), allCount: answer.allCount }
}

function resultOf({ _id, name = '', size, polygon, land_area }: Field): FieldSearchResult {
  const now = new Date()
  const crop_id = FieldCrops.findOneByLandAreaIdWithGroups(_id, now, now)?.crop_id ?? 0
  const { ZKOD, CTVEREC, district } = land_area ?? {}
  return {
    _id,
    url: staticMapFactory({ coordinates: polygon?.coordinates ?? [], width: 90, height: 90, crop_id }),
    size,
    title: `<strong>${writeNumber(size ?? 0)}</strong> <small>ha</small> ${escapeMarkup(name)}`,
    name,
    headline: [ZKOD, CTVEREC].filter(Boolean).join(' '),
    subtitle: district?.KUNAZEV ?? '',
  }
}

export const FieldsMapManager = { loadMapSearchResults }
