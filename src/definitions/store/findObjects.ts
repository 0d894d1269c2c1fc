import type { OpenMap } from '../../map/offers.ts'
import { CustomObjectsApi } from '../data/customObjects.ts'
import { pointAt } from './mapObjects.ts'

/** The farm's own objects by a part of their names. */
export default async function findObjects(map: OpenMap, search: string) {
  const found = await CustomObjectsApi.find.call({ search })
  return found.map(object => ({
    name: object.name ?? '',
    note: object.type?.name,
    ...(object.area !== undefined && { hectares: object.area }),
    open: () => pointAt(map, object),
  }))
}
