/*
 * Publishes queries over fields, their groups and their buffers. Two lists of columns, one with
 * the outline and one without, decide whether a publication of fields carries the shapes along.
 * Queries by ids or by IDDPB do not ask for alive, so they can also match archived fields.
 */
import { currentCaller, type Options } from '../../platform/data.ts'
import { publish } from '../../platform/server.ts'
import { FieldBuffers, FieldBuffersApi } from '../data/buffers.ts'
import { createQueryFromUserFilters } from '../data/fieldFilters.ts'
import { LIGHT_FIELDS } from '../data/fieldRecords.ts'
import { Fields, FieldsApi } from '../data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../data/fieldsGroups.ts'
import { withoutOutlines } from '../data/groupRecords.ts'
import { asList } from '../data/ids.ts'
import { alive, validAt } from '../data/validity.ts'

/** What lists show of a field; outlines are asked for where they are drawn. */
const LISTED = {
  ...LIGHT_FIELDS,
  name_na: 1,
  'land_area.PREKRYVKATUZE': 1,
  'land_area.customer': 1,
  'land_area.OPVZ': 1,
  company_id: 1,
  valid_from: 1,
  valid_to: 1,
  archived: 1,
  water_length: 1,
} as const
const DRAWN = { ...LISTED, polygon: 1 } as const

/**
 * No list means the living records, while an empty one matches nothing, since $in finds no value
 * in [].
 */
const some = (ids: readonly string[] | undefined) => (ids ? { _id: { $in: [...ids] } } : alive)
const drawn = { fields: DRAWN } satisfies Options

const { PUB } = FieldsApi
// With ids whole records go out, without them only the drawn columns of the living.
publish(PUB.ALL, ids => Fields.find(some(asList(ids)), ids ? {} : drawn))
publish(PUB.ALL_LIST, ids => Fields.find(some(asList(ids)), { fields: LISTED }))
publish(PUB.ALL_MAP, () => Fields.find(alive, drawn))
publish(PUB.ALL_REPORT, () => Fields.find(alive, { fields: LISTED }))
publish(PUB.ALL_CROPS, () => Fields.find(alive, { fields: LISTED }))
// With validIn, ids narrow down the living fields of that day. Ids alone skip both conditions, and
// with neither alive remains.
publish(PUB.ALL_POLYGON, ({ validIn, ids } = {}) => {
  const chosen = ids && { _id: { $in: ids } }
  return Fields.find(validIn ? { ...alive, ...chosen, ...validAt(validIn) } : (chosen ?? alive), drawn)
})
publish(PUB.ALL_LIST_POLYGON, () => Fields.find(alive, drawn))
publish(PUB.ALL_GEOMETRY, id => Fields.find(id, { fields: { polygon: 1, 'land_area.KULTURAID': 1 } }), 'as asked')
publish(PUB.ALL_BY_EAGRI_IDDPB, iddpb => Fields.find({ 'land_area.IDDPB': iddpb }, drawn))
publish(PUB.ALL_BY_EAGRI_CODE_SQUARE_VALIDIN, (code, square, day = new Date()) =>
  Fields.find({ 'land_area.ZKOD': code, 'land_area.CTVEREC': square, ...alive, ...validAt(day) }, drawn),
)
publish(PUB.LIST_FILTERED, filters =>
  Fields.find(createQueryFromUserFilters(filters, currentCaller().userId), { fields: LISTED }),
)

publish(FieldsGroupsApi.PUB.ALL, id => FieldsGroups.find(id ?? alive))
publish(FieldsGroupsApi.PUB.ALL_LIST, () => FieldsGroups.find(alive, withoutOutlines))
// $ne: null leaves out groups whose archived is null and also those without that key.
publish(FieldsGroupsApi.PUB.FORMER, () => FieldsGroups.find({ archived: { $ne: null } }, withoutOutlines))

publish(FieldBuffersApi.PUB.ALL, fieldId => FieldBuffers.find({ ...alive, ...(fieldId && { field_id: fieldId }) }))
