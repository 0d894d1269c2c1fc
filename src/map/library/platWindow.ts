/*
 * Builds the window of a cadastral parcel as page elements: its title, type and area, the leases
 * or real estates it belongs to, its owners and the possible actions. The window is put together
 * at once around an `owners` element handed in by the caller, and `showOwners` can fill such an
 * element later, when the data has arrived. Which actions appear depends on the parcel's state,
 * the valid leases and the callbacks supplied.
 */
import type { CadastralOwner } from '../../cadastre/data/cuzkData.ts'
import { parcelCode } from '../../cadastre/data/parcelCode.ts'
import type { Plat } from '../../cadastre/data/plats.ts'
import { type LeasedParcel, type PlatState, stateHelper } from '../../cadastre/data/stateHelper.ts'
import { formatDate } from '../../core/data/formatting.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { isSample, pathFor } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { button, element, link } from './elements.ts'

/**
 * A field to be offered along with the parcel; `open` runs when its button is pressed, after the
 * window has closed.
 */
export interface FieldBelow {
  name: string
  open: () => void
}

/**
 * A missing callback means that no button is made for it, so callers control what a user may do by
 * what they pass.
 */
export interface PlatActions {
  /** The screen's state. */
  state?: { readonly selectedPlats: readonly Plat[] } | null
  /**
   * Serves for both selecting and unselecting. Only the label differs, so the receiver must find
   * out from its own state which one is meant.
   */
  onSelect?: ((plat: Plat) => void) | undefined
  /** Whoever is given neither of these may not change leases and real estates. */
  onCreateRental?: ((plat: Plat) => void) | undefined
  /**
   * Its presence also decides whether the link for adding the parcel to real estates is shown.
   */
  onAddToRental?: ((plat: Plat) => void) | undefined
  found: PlatState
  /** Where the parcel was clicked. */
  field?: FieldBelow | undefined
}

/** What a parcel is, what the farm has to do with it, and what can be done with it. */
export function platWindow(
  plat: Plat,
  { state, onSelect, onCreateRental, onAddToRental, found, field }: PlatActions,
  validItems: readonly LeasedParcel[],
  owners: HTMLElement,
  close: () => void,
): HTMLElement {
  // Without a name, the area's code stands in square brackets instead.
  const area = plat.cadastral_area_name || `KÚ [${plat.cadastral_area_code}]`
  // A parcel listed among real estates is not offered for lease, nor is one that already has a
  // valid lease. Leases missing from `validItems` do not block the offer, though they are still
  // listed above it.
  const mayBeLeased = found.state !== 'realEstates' && !validItems.length
  // Compared by id, as the selected parcel may be a different object for the same record.
  const isSelected = state?.selectedPlats.some(({ _id }) => _id === plat._id)
  const action = (text: string, act?: (plat: Plat) => void) =>
    act &&
    forThumbs(
      button(text, () => {
        // The window closes before the action runs, so anything the action opens is not closed
        // along with it.
        close()
        act(plat)
      }),
    )
  return element(
    'div',
    { className: 'orv-map-window' },
    element('h3', {}, `${area} - ${plat.plat_code}`),
    element('p', {}, element('b', {}, plat.land_type_name), ` ${toLocaleFixed(plat.area, 2)}\u00a0m²`),
    found.state === 'rentals' && listOf('Parcela se nachází v pachtovní smlouvě:', found.items.map(rentalLink)),
    found.state === 'realEstates' &&
      listOf(
        'Parcela se nachází mezi nemovitostmi:',
        found.items.map(({ _id, name }) => link(name || t('cuzk.own_real_estate'), realEstatePath(plat, _id))),
      ),
    owners,
    action(
      isSelected
        ? t('packages.ui-map-lib.controls.PlatsControl.labels.removeField')
        : t('packages.ui-map-lib.controls.PlatsControl.labels.selectField'),
      onSelect,
    ),
    mayBeLeased && action('Vytvořit pachtovní smlouvu', onCreateRental),
    mayBeLeased && action('Přidat do pachtovní smlouvy', onAddToRental),
    !found.state && onAddToRental && forThumbs(link('Přidat do nemovitostí', realEstatePath(plat), 'orv-map-action')),
    forThumbs(link('Detail parcely', pathFor('cuzk.plats.detail', { id: plat._id }), 'orv-map-action')),
    action(t('cadastre.map.field', { name: field?.name }), field?.open),
  )
}

/**
 * Gives buttons and links a height that a finger can hit. The element itself is changed and
 * returned, so the call can wrap its creation.
 */
function forThumbs<Pressed extends HTMLElement>(pressed: Pressed): Pressed {
  pressed.style.minHeight = '44px'
  return pressed
}

/**
 * A lease that is no longer valid stays in the list, marked by an added note and red text. A
 * missing contract number is shown as a dash.
 */
function rentalLink(rental: LeasedParcel): HTMLElement {
  const isValid = stateHelper.isValid(rental)
  const text = `č. ${rental.contract_number || '-'}${isValid ? '' : ` (${t('cadastre.state.over')})`}`
  return link(text, pathFor('rentals.edit', { id: rental._id }), isValid ? 'orv-map-link' : 'orv-map-link red--text')
}

const listOf = (title: string, links: HTMLElement[]) =>
  element('div', {}, element('p', {}, title), ...links.map(each => element('div', {}, each)))

/** The form of a real estate is filled in with the parcel. */
function realEstatePath(plat: Plat, id?: string): string {
  // These values accompany both uses: opening a listed real estate by its id, and adding the
  // parcel, where no id is given. The parcel code goes through `parcelCode` here, whereas the
  // window's title shows it unchanged.
  const values = {
    plat_code: parcelCode(plat.plat_code),
    cadastral_community_code: plat.cadastral_area_code,
    area: String(plat.area),
  }
  return pathFor('realEstates.edit', { id }, values)
}

/** Fetched each time the window opens, as the cadastre may have sent them since. */
export async function showOwners({ _id }: Plat, target: HTMLElement): Promise<void> {
  // Both modules are loaded on demand and side by side, so neither is needed to build the window
  // itself. A failure here or in the request below is not caught: it rejects the returned promise
  // and leaves `target` as it was.
  const [{ cuzkData }, { PlatUserDataApi }] = await Promise.all([
    import('../../cadastre/data/cuzkData.ts'),
    import('../../cadastre/data/platUserData.ts'),
  ])
  const kept = await PlatUserDataApi.getPlatUserDataByPlat.call({ plat_id: _id })
  const nameOf = (owner: CadastralOwner) => element('div', {}, cuzkData.getName(owner))
  const names = [...cuzkData.getOwners(kept).values()].map(nameOf)
  // The notice of changed owners is shown only together with names. When no owner is found,
  // `target` keeps its present content, even if a change is recorded.
  const changed = kept?.owners_changed && t('cadastre.changes.found', { date: formatDate(kept.owners_changed) })
  if (names.length)
    target.replaceChildren(
      element('b', {}, isSample('cadastre') ? 'Vlastníci (ukázka)' : 'Vlastníci'),
      ...names,
      ...(changed ? [element('p', {}, changed)] : []),
    )
}
