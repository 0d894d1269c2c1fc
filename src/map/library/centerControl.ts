/*
 * Puts a button into a container of the map, whose click calls fitBounds on whatever map object
 * was given. The subclass changes only the tooltip. The centre is merely kept for its getter and
 * setter; the button does not use it.
 */
import { t } from '../../platform/data.ts'
import type { LatLngOrPlace } from '../engine/positions.ts'
import { element, icon } from './elements.ts'

interface Fitting {
  fitBounds(): void
}

/** A button among the map's own that brings everything drawn back into view. */
export class CenterControl {
  protected center_: LatLngOrPlace | null

  constructor(container: HTMLElement, map: Fitting, center: LatLngOrPlace | null = null) {
    this.center_ = center
    container.style.clear = 'both'
    const text = element('span', { id: 'goCenterText' }, icon('home'), ` ${t('map.showAll')}`)
    const show = element('button', { id: 'goCenterUI', type: 'button', className: 'orv-map-button' }, text)
    // Runs the subclass's title() while the base constructor is still at work, so an override must
    // not read fields of its own class.
    show.title = this.title()
    show.addEventListener('click', () => map.fitBounds())
    container.append(show)
  }

  getCenter(): LatLngOrPlace | null {
    return this.center_
  }

  setCenter(position: LatLngOrPlace | null): void {
    this.center_ = position
  }

  protected title(): string {
    return t('packages.ui-map-lib.controls.CenterControl.goCenterUiTitle')
  }
}

/** The same for who looks at one object alone. */
export class UnfocusControl extends CenterControl {
  protected override title(): string {
    return t('packages.ui-map-lib.controls.UnfocusControl.clickToUnfocus')
  }
}
