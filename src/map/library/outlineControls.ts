/*
 * Draws borders of land as white lines and remembers them so that they can be counted and removed
 * together. Both exported controls pass their geometry to `drawRings`, one after merging the areas
 * of a group, the other unchanged. Drawing adds to the lines already there, so a caller who wants
 * a fresh picture has to remove the old ones first.
 */
import { type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import { BaseControl } from './baseControl.ts'
import { GoogleGeoJson, shapesIn } from './googleGeoJson.ts'

/**
 * `snapable` is the value that `Registry.snapablePlaces` looks for when it gathers corners.
 */
const look = { strokeColor: '#FFFFFF', strokeOpacity: 1, strokeWeight: 3, snapable: true, zIndex: 2 }

/** White lines along the borders of land; other outlines snap to them. */
class OutlineControl extends BaseControl {
  protected lines: google.maps.Polyline[] = []

  protected drawRings(land: Land): void {
    // Outer borders and holes are treated alike: land of two parts, one of them with a hole, has
    // three rings to draw.
    for (const ring of partsOf(land).flatMap(part => part.coordinates)) {
      const options = { ...look, map: this.map.map, clickable: false }
      const lines = shapesIn(GoogleGeoJson({ type: 'Polyline', coordinates: [ring] }, options))
      this.lines.push(...(lines as google.maps.Polyline[]))
      for (const line of lines) this.map.registerMapObject(line)
    }
  }

  override clear(): void {
    this.removeLines()
  }

  protected removeLines(): void {
    this.map.removeObjects(this.lines)
    // A new array is assigned, so a list obtained earlier from a getter still holds the removed
    // lines.
    this.lines = []
  }
}

/** Field groups: one outline around all their fields. */
export class FieldsGroupsControl extends OutlineControl {
  get fieldsGroups(): google.maps.Polyline[] {
    return this.lines
  }

  renderFieldsGroup({ land_areas = [] }: { land_areas?: readonly { polygon?: Land | null }[] }): void {
    // Merging makes the borders between adjoining fields disappear, leaving the outer one. Without
    // a merged result nothing is drawn.
    const land = oturf.unionAll(land_areas.map(({ polygon }) => polygon))
    if (land) this.drawRings(land.geometry)
  }

  removeAllFieldsGroups(): void {
    this.removeLines()
  }
}

/** The farm's own soil blocks. */
export class LandAreaControl extends OutlineControl {
  get backgrounds(): google.maps.Polyline[] {
    return this.lines
  }

  renderEagriLandAreaBackgroundPolyline(polygon: Land): void {
    this.drawRings(polygon)
  }

  /** Lines, not blocks: a block with a hole has two. */
  eagriLandAreaBackgroundCount(): number {
    return this.lines.length
  }

  removeAllEagriLandAreaBackgrounds(): void {
    this.removeLines()
  }
}
