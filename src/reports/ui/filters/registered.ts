/*
 * Maps names to the Vue components of reports, each behind a function with a dynamic import, so
 * that a component is loaded only when it is asked for by name.
 */
import type { Area } from '../../../platform/browser.ts'

/** What lists of every area name as their filters. */
export const components: Area['components'] = {
  BriefFuelReportTable: () => import('../fuel/BriefFuelReportTable.vue'),
  EkosoftExportFilters: () => import('../payroll/EkosoftExportFilters.vue'),
  // Leads to the same component as the name before it, so a change there shows under both.
  EkosoftExportInitFilters: () => import('../payroll/EkosoftExportFilters.vue'),
  EkosoftExportPage: () => import('../payroll/EkosoftExportPage.vue'),
  EkosoftExportSelectedFilters: () => import('../payroll/EkosoftExportSelectedFilters.vue'),
  ErrorTooltip: () => import('../fuel/ErrorTooltip.vue'),
  FiltersPanel: () => import('./FiltersPanel.vue'),
  FiltersSideMenu: () => import('./FiltersSideMenu.vue'),
  FiltersToolbar: () => import('./FiltersToolbar.vue'),
  FuelReportSummaryTable: () => import('../fuel/FuelReportSummaryTable.vue'),
  FuelReportTable: () => import('../fuel/FuelReportTable.vue'),
}
