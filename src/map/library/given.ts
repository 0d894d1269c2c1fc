// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Colours } from './staticMap.ts'

const brown = '764134'
const green = '009900'

/** Colours by the code of a culture. */
export const OrColors = {
  getFieldColors(code: number): Colours {
    if (code === 2) return { fillColor: brown, strokeColor: brown }
    if (code === 7) return { fillColor: green, strokeColor: green }
    if (code === 11) return { fillColor: green, strokeColor: brown }
    return { fillColor: 'eeeeee', strokeColor: 'bbbbbb' }
  },
}
