import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { flag, list, record, text } from '../../../platform/data.ts'

/** The kinds of records that attributes are added to. */
export const CONTEXT = {
  ACTIVITY: 'activity',
  USER: 'user',
  MACHINE: 'machine',
  IMPLEMENT: 'implement',
  ACTIVITY_TYPE: 'activity_type',
} as const
export type Context = (typeof CONTEXT)[keyof typeof CONTEXT]

export const TYPE = { TEXT: 'text', NUMBER: 'number', ENUMERATION: 'enumeration' } as const

const isListed = ({ type }: { type?: string }) => type === TYPE.ENUMERATION

/** Something that a farm records about its works, people or machines beside what everybody does. */
export const CustomAttributesSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.name'),
  type: text()
    .allowed(Object.values(TYPE))
    .default(TYPE.TEXT)
    .label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.type'),
  /** The farm's own list that the values are taken from. */
  type_id: text()
    .requiredWhen(isListed)
    .label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.ownEnumeration'),
  multiple: flag().default(false).label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.multiple'),
  context: list(text().allowed(Object.values(CONTEXT)))
    .min(1)
    .label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.context'),
  filterable: flag().default(false).label('packages.ui-custom-attributes.pages.CustomAttributePage.labels.filterable'),
})
