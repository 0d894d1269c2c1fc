import { toLocaleFixed } from '../../core/data/numbers.ts'
import { pathFor } from '../../platform/browser.ts'
import { call, t } from '../../platform/data.ts'
import { button, element, link } from './elements.ts'
import { type ParcelItem, type ParcelOwner, parcels, type ParcelState, type Plat } from './parcelKnowledge.ts'

export interface PlatActions {
  /** The screen's state; it holds the selected parcels under "selectedPlats". */
  state?: { get(key: string): unknown } | null
  onSelect?: ((plat: Plat) => void) | undefined
  onCreateRental?: ((plat: Plat) => void) | undefined
  onAddToRental?: ((plat: Plat) => void) | undefined
  found: ParcelState
}

/** What a parcel is, what the farm has to do with it, and what can be done with it. */
export function platWindow(
  plat: Plat,
  { state, onSelect, onCreateRental, onAddToRental, found }: PlatActions,
  validItems: readonly ParcelItem[],
  owners: HTMLElement,
  close: () => void,
): HTMLElement {
  const { state: kind, items = [] } = found
  const area = plat.cadastral_area_name || `KÚ [${plat.cadastral_area_code}]`
  const mayBeLeased = !kind || (kind === 'rentals' && !validItems.length)
  const selected = (state?.get('selectedPlats') as Plat[] | undefined) ?? []
  const isSelected = selected.some(({ _id }) => String(_id) === String(plat._id))
  const select = () => {
    onSelect?.(plat)
    close()
  }
  return element(
    'div',
    { className: 'orv-map-window' },
    element('h3', {}, `${area} - ${plat.plat_code}`),
    element('b', {}, plat.land_type_name),
    element('p', {}, `${toLocaleFixed(plat.area ?? 0, 2)} m2`),
    mayBeLeased && button('Vytvořit pachtovní smlouvu', () => onCreateRental?.(plat)),
    mayBeLeased && button('Přidat do pachtovní smlouvy', () => onAddToRental?.(plat)),
    !kind && link('Přidat do nemovitostí', realEstatePath(plat), 'orv-map-action'),
    button(
      isSelected
        ? t('packages.ui-map-lib.controls.PlatsControl.labels.removeField')
        : t('packages.ui-map-lib.controls.PlatsControl.labels.selectField'),
      select,
    ),
    link('Detail parcely', pathFor('cuzk.plats.detail', { id: String(plat._id) }), 'orv-map-action'),
    kind === 'rentals' && listOf('Parcela se nachází v pachtovní smlouvě:', items.map(rentalLink)),
    kind === 'realEstates' &&
      listOf(
        'Parcela se nachází mezi nemovitostmi:',
        items.map(item => link(item.name ?? '', realEstatePath(plat, item._id))),
      ),
    owners,
  )
}

function rentalLink(rental: ParcelItem): HTMLElement {
  const className = parcels.isValid(rental) ? 'orv-map-link' : 'orv-map-link red--text'
  return link(`č. ${rental.contract_number ?? ''}`, pathFor('rentals.edit', { id: rental._id }), className)
}

const listOf = (title: string, links: HTMLElement[]) => element('div', {}, element('p', {}, title), ...links)

/** The form of a real estate is filled in with the parcel. */
function realEstatePath(plat: Plat, id?: string): string {
  const values = {
    plat_code: plat.plat_code.replace(/\s/g, '').replace(/st\./i, 'st. '),
    cadastral_community_code: String(plat.cadastral_area_code ?? ''),
    area: String(plat.area ?? ''),
  }
  return pathFor('realEstates.edit', { id }, values)
}

/** Fetched each time the window opens, as the cadastre may have sent them since. */
export async function showOwners(plat: Plat, target: HTMLElement): Promise<void> {
  const answer = await call('Cuzk_Plats_GetPlatUserDataByPlat', { plat_id: String(plat._id) }).catch(() => undefined)
  if (!answer) return
  const names = [...parcels.getOwners(answer).values()].flatMap(nameOf)
  if (names.length)
    target.replaceChildren(element('b', {}, 'Vlastníci'), ...names.map(name => element('div', {}, name)))
}

function nameOf(owner: ParcelOwner): string[] {
  const person = (first?: string[], last?: string[]) => first?.[0] && last?.[0] && `${first[0]} ${last[0]}`
  const name =
    owner.nazev?.[0] ||
    person(owner.jmeno, owner.prijmeni) ||
    person(owner.bsm1_jmeno, owner.bsm1_prijmeni) ||
    person(owner.bsm2_jmeno, owner.bsm2_prijmeni)
  return name ? [name] : []
}
