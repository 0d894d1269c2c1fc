import type { Area } from '../../../platform/browser.ts'

/** What lists of every area name as their filters. */
export const components: Area['components'] = {
  FiltersPanel: () => import('./FiltersPanel.vue'),
  FiltersSideMenu: () => import('./FiltersSideMenu.vue'),
  FiltersToolbar: () => import('./FiltersToolbar.vue'),
}
