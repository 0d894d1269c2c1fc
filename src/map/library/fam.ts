/*
 * Creates the shared map on first request and keeps it in a static field for later calls. A second
 * class extends the same map with measuring tools and two markers, one set at the start and one
 * for the machine's online position. Each marker is created by one method and then moved by
 * another, which does nothing until the marker exists.
 */
import type { Place } from '../../core/data/geometry/index.ts'
import { ExtGoogleMap } from './extGoogleMap.ts'
import { machineIcon, type MachineIconOptions, type MachineRecord } from './machineIcon.ts'
import { maps } from './maps.ts'
import { MeasureDrawingManager } from './measureDrawingManager.ts'
import { headerHeight } from './mapDefaults.ts'

/** Holds the one map that all pages share. */
export class FAM {
  static _instance: ExtGoogleMap | null = null
  static readonly _mapElementId = 'map'

  static instance(): ExtGoogleMap {
    // Later calls end here, so the container's height is not measured again.
    if (FAM._instance) return FAM._instance
    // the page's frame holds its element, so that no change of the layout replaces it
    const container = document.getElementById(FAM._mapElementId) ?? document.createElement('div')
    container.id = FAM._mapElementId
    if (!container.isConnected) document.body.append(container)
    // With a window 900 pixels high and a header of 60 the map gets 840px.
    container.style.height = `${window.innerHeight - headerHeight()}px`
    const map = new ExtGoogleMap(container)
    // Stored before the calls below, so that anything they run can ask for the instance and get
    // this map. During the constructor above the field is still null, and a control asking there
    // would start a second map.
    FAM._instance = map
    map.fitBounds()
    map.updateBoundsFromMapObjects()
    return map
  }
}

/** A map that follows one machine and measures. */
export class FAMM extends ExtGoogleMap {
  drawingManager: MeasureDrawingManager | null = null
  marker: google.maps.Marker | null = null
  onlineMarker: google.maps.Marker | null = null

  initDrawingManager(onArea?: (hectares: number) => void, onLength?: (metres: number) => void): void {
    // An existing manager is given the new callbacks instead of being replaced, so one map never
    // has two from here. A callback left out is passed on as undefined.
    if (this.drawingManager) this.drawingManager.init(onArea, onLength)
    else this.drawingManager = new MeasureDrawingManager(this.map, onArea, onLength)
  }

  /**
   * One arrow sits at the end of the path and others follow back along it every `repeat` screen
   * pixels, whatever the zoom. The line is not kept here: the caller holds it and takes it off the
   * map.
   */
  renderOnliPolyline(path: Place[], repeat = 200, zIndex = 105, weight = 2): google.maps.Polyline {
    const icon = { path: maps.SymbolPath.FORWARD_CLOSED_ARROW }
    return new maps.Polyline({
      map: this.map,
      path,
      strokeColor: '#00FF00',
      strokeOpacity: 1,
      strokeWeight: weight,
      zIndex,
      icons: [{ icon, offset: '100%', repeat: `${repeat}px` }],
    })
  }

  createIcon({ options }: { options: MachineIconOptions & { machine: MachineRecord } }): google.maps.Icon {
    return machineIcon(options.machine, options)
  }

  renderMarkerOnStart({ location }: { location: Place }): void {
    // The old marker goes first, as its only reference here is overwritten below.
    if (this.marker) this.removeMarker(this.marker)
    const icon = this.createIcon({ options: { noLegend: true, color: 'grey', machine: {} } })
    this.marker = this.addMarker({ position: location, animation: maps.Animation.DROP, icon })
  }

  moveMarker({ location }: { location: Place }): void {
    this.marker?.setPosition(location)
  }

  createOnlineMarker({ location, currentTracker }: { location: Place; currentTracker: MachineRecord }): void {
    // A repeated call replaces the marker and plays the drop again; `updateOnlineMarker` changes
    // it in place without that.
    if (this.onlineMarker) this.removeMarker(this.onlineMarker)
    const icon = this.createIcon({ options: { machine: currentTracker, online: true } })
    this.onlineMarker = this.addMarker({ position: location, animation: maps.Animation.DROP, icon })
  }

  updateOnlineMarker({ location, currentTracker }: { location: Place; currentTracker: MachineRecord }): void {
    // The icon is made anew from the record each time, so that it follows the machine's current
    // data. Without a marker it is not even built.
    this.onlineMarker?.setIcon(this.createIcon({ options: { machine: currentTracker, online: true } }))
    this.onlineMarker?.setPosition(location)
  }

  /** The map draws itself anew once a dialog around it has taken its size. */
  triggerEventsResize(): void {
    // Triggering runs the listeners of these events but changes neither centre nor bounds.
    for (const name of ['center_changed', 'bounds_changed', 'drag']) maps.event.trigger(this.map, name)
  }
}
