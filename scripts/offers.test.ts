/*
 * Passes single import lines through `straight` and compares the results, which depend on what the
 * real `src/widgets/offers.ts` exports.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { straight } from './offers.ts'
import { root } from './tools.ts'

const offers = '../../widgets/offers.ts'
test.each([
  ['a component', '{ ListTable }', "{ default as ListTable } from '../../widgets/ui/tables/ListTable.vue'"],
  ['another name', '{ ListTable as Rows }', "{ default as Rows } from '../../widgets/ui/tables/ListTable.vue'"],
  ['through two doors', '{ feedback }', "{ feedback as feedback } from '../../widgets/store/feedback.ts'"],
  ['a type', '{ type Column }', `type { Column } from '${offers}'`],
  ['what nobody offers', '{ Nothing }', `{ Nothing } from '${offers}'`],
])('%s comes from its own file', (_, asked, given) => {
  // Only the folder of this path counts, for resolving `offers` and writing relative paths; the
  // file itself is never read.
  const file = join(root, 'src', 'fields', 'ui', 'Some.vue')
  expect(straight(`import ${asked} from '${offers}'`, file)).toBe(`import ${given}`)
})
