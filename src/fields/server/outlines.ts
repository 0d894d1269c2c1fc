import { owned } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Fields } from '../data/fields.ts'
import { getOutlines } from '../data/outlines.ts'

answer(getOutlines, ids => Fields.find(owned(ids), { fields: { polygon: 1 } }).fetch())
