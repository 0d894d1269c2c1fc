import { failureText } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { type BoardSettings, type BoardTab, Sensors2SettingsApi } from '../../data/viewSettings.ts'
import { sizesOf } from './opening.ts'
import { inOrder, type PlacedWidget } from './widgetSizes.ts'

function told(work: Promise<unknown>): void {
  work.catch(fault => feedback(failureText(fault), 5000))
}

/** The board as it is stored: each change is noted here too, so that a window of another width opens by it. */
export class StoredBoard {
  kept: BoardSettings

  constructor(kept: BoardSettings) {
    this.kept = kept.usersFirstSensorFlag ? {} : kept
    if (kept.usersFirstSensorFlag) this.resetSettings()
  }

  resetSettings(): void {
    this.kept = {}
    told(Sensors2SettingsApi.resetSettings.call())
  }
  saveTabs(tabs: readonly BoardTab[]): void {
    const known = [...new Set([...(this.kept.tabs ?? []), ...tabs].map(({ id }) => id))]
    this.kept.tabs = tabs.map(tab => ({ ...tab }))
    told(Sensors2SettingsApi.createOrUpdateTabs.call({ tabs: this.kept.tabs, known }))
  }
  /** Whoever removes such a tab doesn't get it back. */
  saveSensorsIds(ids: readonly string[]): void {
    this.kept.sensors = [...new Set([...(this.kept.sensors ?? []), ...ids])]
    told(Sensors2SettingsApi.createOrUpdateSensors.call({ sensors: this.kept.sensors }))
  }
  saveOverviewIds(ids: readonly string[], gridSize: number): void {
    const sensors = [...new Set([...(this.kept.overviews?.[gridSize] ?? []), ...ids])]
    this.kept.overviews = { ...this.kept.overviews, [gridSize]: sensors }
    told(Sensors2SettingsApi.createOrUpdateOverviews.call({ sensors, gridSize }))
  }
  saveGrid(gridSize: number, tabId: string, widgets: readonly PlacedWidget[]): void {
    const state = inOrder(widgets).map(({ type, sensorId, sensorDataType, sensorPredictionId, pos, size }) => ({
      type,
      pos,
      size,
      ...(sensorId && { sensorId }),
      ...(sensorDataType && { sensorDataType }),
      ...(sensorPredictionId && { sensorPredictionId }),
    }))
    this.kept[`${gridSize}`] = { ...this.kept[`${gridSize}`], [tabId]: state }
    told(Sensors2SettingsApi.createOrUpdateSettings.call({ gridSize, tabId, state }))
  }
  deleteTab(tabId: string): void {
    for (const gridSize of sizesOf(this.kept)) {
      if (!this.kept[`${gridSize}`]?.[tabId]) continue
      delete this.kept[`${gridSize}`]![tabId]
      told(Sensors2SettingsApi.deleteTab.call({ gridSize, tabId }))
    }
  }
}
