import { as, collection, currentCaller, method, unauthorized, userIsInGroup } from '../../platform/data.ts'
import { ProductMoveSchema } from './schemas/complaints.ts'

const PRODUCT_MOVE_TYPES = {
  SELL: 'sell',
  LEND: 'lend',
  REPLACE: 'replace',
  RETURN: 'return',
  COMPLAINT: 'complaint',
  COMPLAINT_INTERNAL: 'complaint_internal',
  // spelt so by all who use it
  COMPLAINT_RETRUN: 'complaint_return',
  INTERNAL: 'internal',
} as const

export interface DeviceKind {
  short: string
  long: string
  color: string
}

interface Move {
  type?: string | undefined
  items?: { code?: string | undefined }[] | undefined
  items_replaced_by?: unknown
}

/** Hand-overs of the service's devices: GPS units, chips and sensors, told apart by their codes. */
export const ProductMovesHelpers = {
  PRODUCT_MOVE_TYPES,
  ALL_TYPES: Object.values(PRODUCT_MOVE_TYPES) as readonly string[],

  /** "0011aabbccdd" is written as "00:11:AA:BB:CC:DD". */
  unifyItemCode(code: string | undefined): string {
    if (!code) return ''
    const pairs = code.length === 12 || code.length === 16
    return (pairs ? code.replace(/..(?!$)/g, '$&:') : code).toUpperCase()
  },

  /** Writes the codes alike, and keeps replacements with a replacement alone. */
  checkProductMoveItems<M extends Move>(move: M): M {
    if (Array.isArray(move.items))
      for (const item of move.items) item.code = ProductMovesHelpers.unifyItemCode(item.code)
    if (move.type !== PRODUCT_MOVE_TYPES.REPLACE) delete move.items_replaced_by
    return move
  },
}

export const ProductMoves = collection('Orvana.ProductMoves', ProductMoveSchema, { indexes: ['to_user_id'] })

/** The back office is for sales alone: others who have signed in get no answer. */
export const forSales = {
  may: () => userIsInGroup('sales'),
  refused: () => {
    if (!currentCaller().userId) throw unauthorized()
    return undefined
  },
}

export const ProductMovesApi = {
  submit: method('Orvana_Admin_ProductMove_Submit', {
    args: [ProductMoveSchema.omit('_id', 'created', 'user_id')],
    ...forSales,
    on: 'server',
    gives: as<string | undefined>(),
  }),
}
