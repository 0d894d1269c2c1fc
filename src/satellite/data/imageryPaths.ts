/*
 * Reads the day, the model and the provider of a picture out of its address by splitting the text
 * alone; the name isn't checked against any pattern.
 */
import { writeDate } from '../../core/data/dates.ts'

export interface ImageInfo {
  url: string
  label: string
  date: string
  type: string
  filename: string
  model: string
  provider: 'landsat-pds' | 'sentinel-s2-l1c'
}

/** Satellite pictures say in their names what they show: "…/2020-05-13_msavi2.png". */
export const VultusImageryHelpers = {
  labelFromPath(path?: string | null): string {
    return path ? writeDate(path.split('/').at(-1)!.split('_')[0]) : ''
  },

  parseInfoFromPath(path?: string | null): ImageInfo | '' {
    if (!path) return ''
    const filename = path.split('/').at(-1)!
    const label = filename.split('.')[0]!
    // Only the first underscore parts day from model: "2020-05-13_nitrogen_zones" gives
    // "2020-05-13" and "nitrogen_zones", whose pieces are joined again below.
    const [date = '', ...model] = label.split('_')
    return {
      url: path,
      label,
      date,
      type: filename.split('.').at(-1)!,
      filename,
      model: model.join('_'),
      provider: path.includes('landsat-pds') ? 'landsat-pds' : 'sentinel-s2-l1c',
    }
  },
}
