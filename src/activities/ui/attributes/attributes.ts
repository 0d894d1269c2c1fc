import { OrvApi } from '../../../core/data/methodNames.ts'
import { ifThere } from '../../store/asking.ts'

/** Something that a farm records about its works, people or machines beside what everybody does. */
export interface CustomAttribute {
  _id: string
  name: string
  type: string
  /** The farm's own list that the values are taken from. */
  type_id?: string | null
  multiple?: boolean
}
export interface Choice {
  value: string
  text: string
}
/** A record's values by the ids of its attributes. */
export type AttributeValues = Readonly<Record<string, unknown>>

interface Page<T> {
  items: readonly T[]
}
type ListedValue = { _id: string } & Record<string, string | number | undefined>

const { CustomAttributesApi, EnumerationsApi, EnumerationValuesApi } = OrvApi.CustomAttributes
const all = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false], totalItems: 0 }

const find = async (asked: object): Promise<readonly CustomAttribute[]> =>
  (await ifThere<Page<CustomAttribute>>(CustomAttributesApi.FindByFilters, { ...all, ...asked }))?.items ?? []
export const attributesOf = (context: string): Promise<readonly CustomAttribute[]> => find({ context })
export const filterableOf = (context: readonly string[]): Promise<readonly CustomAttribute[]> =>
  find({ context, filterable: true })
export const attributesByIds = (_id: readonly string[]): Promise<readonly CustomAttribute[]> => find({ _id })

/** A value of a list, told by the fields that the list is labelled with. */
export const choiceOf = (value: ListedValue, label: readonly string[] | undefined): Choice => ({
  value: value._id,
  text: label ? label.map(field => value[field] ?? '').join(', ') : value._id,
})

async function choicesOf({ type_id }: CustomAttribute): Promise<Choice[]> {
  const [values, list] = await Promise.all([
    ifThere<Page<ListedValue>>(EnumerationValuesApi.FindEnumerationValuesByFilters, {
      ...all,
      enumeration_id: type_id,
    }),
    ifThere<{ label?: string[] }>(EnumerationsApi.GetEnumerationById, { _id: type_id }),
  ])
  return values?.items.map(value => choiceOf(value, list?.label)) ?? []
}

/** By the ids of the attributes that have any. */
export async function choicesOfAll(attributes: readonly CustomAttribute[]): Promise<ReadonlyMap<string, Choice[]>> {
  const listed = attributes.filter(({ type, type_id }) => type === 'enumeration' && type_id)
  return new Map(await Promise.all(listed.map(async attribute => [attribute._id, await choicesOf(attribute)] as const)))
}

/** An attribute may have become one of several values, or of a single one, after its record was written. */
export function shownValue({ multiple }: CustomAttribute, stored: unknown): unknown {
  if (multiple) return stored && !Array.isArray(stored) ? [stored] : stored
  return Array.isArray(stored) && stored.length ? (stored[0] as unknown) : stored
}
