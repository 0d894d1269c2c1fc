import { addToMap } from './parts.ts'
import { loadMapSearchResults, type MapSearch, newSearch } from './fieldSearch.ts'
import type { FarmFields } from './farmFields.ts'
import type { MapScreen } from './screen.ts'

type OpenScreen = MapScreen & { farm: FarmFields }

/** Tools and windows that the map screen has by itself. */
addToMap({
  panels: [
    {
      name: 'search',
      label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.search',
      icon: 'search',
      component: () => import('../ui/FieldsSearchPanel.vue'),
      props: screen => searchProps(screen as OpenScreen),
    },
    {
      name: 'fields',
      label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.fields',
      icon: 'icon-nastroje_pole',
      may: ['fields.edit'],
      component: () => import('../ui/Map_side_panel.vue'),
    },
  ],
  dialogs: [
    {
      name: 'map_settings',
      label: 'packages.ui-map.pages.Map_page.modalPropsTexts.mapSettings',
      icon: 'settings',
      component: () => import('../ui/FormMapSettings.vue'),
    },
  ],
})

function searchProps({ farm, state }: OpenScreen) {
  let asked: MapSearch = newSearch()
  return {
    onSearch(text?: string) {
      asked = newSearch(text, state.fieldsValidIn)
      return loadMapSearchResults(asked)
    },
    onLoadMore() {
      asked = { ...asked, skip: asked.skip + asked.limit }
      return loadMapSearchResults(asked)
    },
    onItemClick: ({ _id }: { _id: string }) => farm.focus(_id),
  }
}
