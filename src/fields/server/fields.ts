import { publish } from '../../platform/server.ts'
import { Fields, FieldsApi } from '../data/fields.ts'

/** What lists show of a field; outlines are asked for where they are drawn. */
const LISTED = {
  name: 1,
  size: 1,
  land_area: 1,
  valid_from: 1,
  valid_to: 1,
  archived: 1,
  can_update: 1,
  user_id: 1,
  company_id: 1,
} as const

publish(FieldsApi.PUB.ALL_LIST, () => Fields.find({ archived: null }, { fields: LISTED }))
