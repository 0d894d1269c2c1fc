import { type Rows, rowsApart } from '../../platform/server.ts'
import type { readShapes, Shape } from './shapefile.worker.ts'

export type { Shape }

/**
 * The shapes of all layers of an archive with their rows. In what coordinates they are is told by the numbers themselves:
 * what programs write of it is often wrong.
 */
export const readShapefile = (zip: Uint8Array, encoding: string): Promise<Rows<Shape>> =>
  rowsApart<typeof readShapes>(new URL('./shapefile.worker.ts', import.meta.url), 'readShapes', { zip, encoding })
