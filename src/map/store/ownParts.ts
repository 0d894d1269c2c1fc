/*
 * Importing this code registers the search and fields panels and the layers and settings dialogs
 * through `addToMap`. Their components are imported lazily, and their props are built by functions
 * that receive the open map. The search keeps its present question between calls, so that loading
 * more goes on from it.
 */
import { Machines } from '../data/trackers.ts'
import { fieldsPanelData } from './fieldsPanel.ts'
import { loadMapSearchResults, type MapSearch, newSearch } from './fieldSearch.ts'
import { layersPanelData } from './layersPanel.ts'
import type { OpenMap } from './openMap.ts'
import { addToMap } from './parts.ts'

/** Tools and windows that the map screen has by itself. */
addToMap({
  panels: [
    {
      name: 'search',
      label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.search',
      icon: 'search',
      component: () => import('../ui/FieldsSearchPanel.vue'),
      props: searchProps,
    },
    {
      name: 'fields',
      label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.fields',
      icon: 'icon-nastroje_pole',
      may: ['fields.edit'],
      component: () => import('../ui/Map_side_panel.vue'),
      props: fieldsPanelData,
    },
  ],
  dialogs: [
    {
      name: 'layers',
      label: 'packages.ui-map.pages.Map_page.modalPropsTexts.layers',
      icon: 'layers',
      component: () => import('../ui/LayersSidePanel.vue'),
      props: layersPanelData,
    },
    {
      name: 'map_settings',
      label: 'packages.ui-map.pages.Map_page.modalPropsTexts.mapSettings',
      icon: 'settings',
      component: () => import('../ui/FormMapSettings.vue'),
      props: ({ machines }) => ({
        // a change of how machines are watched counts at once
        onChange: () => machines.value?.watch(),
        userHasMachineWithColorTheme: Machines.find({ theme: { $ne: null } }).count() > 0,
      }),
    },
  ],
})

/**
 * `asked` lives as long as one set of props: `onSearch` replaces it, and `onLoadMore` moves it on,
 * so both must come from the same call.
 */
function searchProps({ farm, screen }: OpenMap) {
  let asked: MapSearch = newSearch()
  return {
    onSearch(text?: string) {
      asked = newSearch(text, screen.state.fieldsValidIn)
      return loadMapSearchResults(asked)
    },
    onLoadMore() {
      // The text and the day of the search stay as they were, only the start moves: with a skip of
      // 0 and a limit of 20, the next load skips 20.
      asked = { ...asked, skip: asked.skip + asked.limit }
      return loadMapSearchResults(asked)
    },
    onItemClick({ _id }: { _id: string }) {
      farm.focus(_id)
      farm.point(_id)
    },
  }
}
