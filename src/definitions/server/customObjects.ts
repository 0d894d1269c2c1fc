/*
 * Keeps the objects that a farm draws on its map, and the types it sorts them by. What is read
 * goes through told, which adds the type's name, the geometry and the area; what is written goes
 * through drawn, which checks type and shape first. Removal sets a date in archived, so lists
 * leave the object out while getById still finds it.
 */
import { hectares } from '../../core/data/geometry/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import {
  currentCaller,
  Failure,
  owned,
  ownedAlive,
  ownedWhere,
  unchangedSince,
  withoutMarks,
} from '../../platform/data.ts'
import { answer, publish, transact } from '../../platform/server.ts'
import { type CustomObject, CustomObjects, CustomObjectsApi } from '../data/customObjects.ts'
import { CustomObjectTypeForm, CustomObjectTypes, CustomObjectTypesApi } from '../data/customObjectTypes.ts'
import { placesOf, shapeFault } from '../data/objectShapes.ts'
import { mustBeNew, save } from './records.ts'

publish(CustomObjectTypesApi.PUB.ALL, () => CustomObjectTypes.find({ archived: null }))

answer(CustomObjectTypesApi.getTypes, () =>
  CustomObjectTypes.find(ownedWhere({ archived: null }), { sort: { name: 1 } }).fetch(),
)

answer(CustomObjectTypesApi.saveType, type =>
  save(CustomObjectTypes, CustomObjectTypeForm, type, ({ name }, stored) =>
    mustBeNew('name', name, stored?.name, () =>
      CustomObjectTypes.find(ownedWhere({ archived: null })).map(({ name }) => name),
    ),
  ),
)

const alive = (which = {}) =>
  CustomObjects.find(ownedWhere({ archived: null, ...which }), { sort: { name: 1 } }).fetch()

/** Adds what is told beside an object. */
function told(objects: readonly CustomObject[]): CustomObject[] {
  // Archived types are read too, so that an object still tells the name of a type the farm no
  // longer offers.
  const types = new Map(CustomObjectTypes.find(ownedWhere({})).map(({ _id, name }) => [_id, name]))
  return objects.map(object => {
    const type = types.get(object.custom_object_type_id ?? '')
    const { polygon } = object
    return {
      ...object,
      ...(type && { type: { name: type } }),
      ...(polygon && { geometry: placesOf(polygon) }),
      ...(polygon?.type === 'Polygon' && { area: hectares(polygon) }),
    }
  })
}
/**
 * Takes for granted that the record exists and is the caller's: getById checks this beforehand,
 * create and update have just written it.
 */
const one = (id: string): CustomObject => told([CustomObjects.findOne(owned(id))!])[0]!

answer(CustomObjectsApi.getAll, () => told(alive()))

answer(CustomObjectsApi.getById, ({ _id }) => {
  if (!CustomObjects.findOne(owned(_id))) throw new Failure(404, 'common.notFound')
  return one(_id)
})

answer(CustomObjectsApi.find, ({ search = '' }) => {
  // Both sides lose their diacritics and capitals, so "lipy" finds "U lípy". An empty search is
  // part of any name and brings all live objects.
  const part = withoutMarks(search.trim()).toLowerCase()
  // Names alone are read for the comparison; whole objects, with their polygons, are then loaded
  // just for those that match.
  const named = CustomObjects.find(ownedWhere({ archived: null }), { fields: { name: 1 } }).frozen()
  const found = named.filter(({ name = '' }) => withoutMarks(name).toLowerCase().includes(part))
  return told(alive({ _id: { $in: found.map(({ _id }) => _id) } }))
})

/** A type is one that the farm offers, or that the object has already, and a shape one that can be drawn again. */
function drawn<Given extends Partial<CustomObject>>({ geometry: _, ...given }: Given, known?: CustomObject) {
  // The geometry is dropped because told works it out from the polygon at each reading.
  const { custom_object_type_id: type, polygon } = given
  // A type the object already has passes without a lookup, so an object whose type was archived
  // can still be saved; changing to an archived type or to one of another farm ends in 404.
  const isNew = type && type !== known?.custom_object_type_id
  if (isNew && !CustomObjectTypes.findOne(ownedAlive(type))) throw new Failure(404, 'definitions.objects.typeGone')
  const fault = polygon && shapeFault(polygon)
  if (fault) throw new Failure(400, fault)
  return given
}

answer(CustomObjectsApi.create, given => {
  if (!given.polygon) throw new Failure(400, 'definitions.objects.notDrawn')
  return one(CustomObjects.insert(drawn(given)))
})

answer(CustomObjectsApi.update, ({ _id, before, ...values }) =>
  transact(() => {
    const known = CustomObjects.findOne(ownedAlive(_id))
    if (!known) throw new Failure(404, 'common.notFound')
    // Compares with the record as stored, so it has to run before the update overwrites it.
    unchangedSince(known, before, values)
    CustomObjects.update(_id, { $set: drawn(values, known) })
    return one(_id)
  }),
)

answer(CustomObjectsApi.remove, ({ _id }) => {
  CustomObjects.change(ownedAlive(_id), { $set: { archived: new Date() } })
})

answer(CustomObjectsApi.getReport, ({ custom_object_type_id }) => {
  const user = currentCaller().user
  // Filtering comes first because each object that is left costs a search of its own among the
  // land blocks.
  return told(alive())
    .filter(object => !custom_object_type_id || object.custom_object_type_id === custom_object_type_id)
    .map(object => ({ ...object, landAreas: object.polygon ? blocksUnder(object.polygon, user) : [] }))
})

/**
 * Blocks in any other state give an empty list, which flatMap drops, and of the rest just the two
 * codes are passed on.
 */
const blocksUnder = (polygon: NonNullable<CustomObject['polygon']>, user: { _id: string } | undefined) =>
  EagriLandAreas.findByGeoJson(polygon, user)
    .fetch()
    .flatMap(({ land_area }) =>
      land_area?.STAV === 'UCINNY' ? { land_area: { ZKOD: land_area.ZKOD, CTVEREC: land_area.CTVEREC } } : [],
    )
