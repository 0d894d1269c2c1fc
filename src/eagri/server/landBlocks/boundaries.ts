/*
 * Answers getBoundaries by finding the smallest rectangle around the outlines of the fields that
 * currentLand selects, and stores its north-east and south-west corners in the caller's profile.
 * The loop goes through ids alone and reads one outline at a time.
 */
import { boundsOf } from '../../../cadastre/data/mapSquares.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { currentLand } from '../../../fields/data/validity.ts'
import { currentCaller, Users } from '../../../platform/data.ts'
import { answer, inTurns } from '../../../platform/server.ts'
import { EagriLandAreasApi } from '../../data/landBlocks.ts'

export async function keepBoundaries(): Promise<void> {
  let around: ReturnType<typeof boundsOf> | undefined
  for await (const { _id } of inTurns(Fields.find(currentLand(), { fields: { _id: 1 } }).frozen())) {
    const polygon = Fields.findOne(_id, { fields: { polygon: 1 } })?.polygon
    if (!polygon) continue
    const { west, south, east, north } = boundsOf(polygon)
    // The first outline has nothing to be compared with and gives all four edges; after it an edge
    // can only move outwards.
    around = {
      west: Math.min(west, around?.west ?? west),
      south: Math.min(south, around?.south ?? south),
      east: Math.max(east, around?.east ?? east),
      north: Math.max(north, around?.north ?? north),
    }
  }
  // Without a single outline the profile keeps the corners it had.
  if (!around) return
  const corners = [
    { lat: around.north, lng: around.east },
    { lat: around.south, lng: around.west },
  ]
  Users.update(currentCaller().userId, { $set: { 'profile.boundaries': corners } })
}

answer(EagriLandAreasApi.getBoundaries, keepBoundaries)
