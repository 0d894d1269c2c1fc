import { ref, shallowReactive, watch } from 'vue'
import { randomId, t } from '../../../platform/data.ts'
import type { Sensor } from '../../data/sensors.ts'
import type { BoardTab } from '../../data/viewSettings.ts'
import { moved } from '../../../widgets/data/columns.ts'
import type { Diseases } from './catalogue.ts'
import { named, openBoard } from './opening.ts'
import { arranged, bottomOf, fitted, type Content, type PlacedWidget, type Places } from './widgetSizes.ts'
import type { StoredBoard } from './storing.ts'

export type BoardWidget = PlacedWidget & { _id: string }
const asWidget = (placed: PlacedWidget): BoardWidget => ({ ...placed, _id: randomId() })

export interface BoardGround {
  stored: StoredBoard
  columns: number
  isMobile: boolean
  sensors: () => readonly Sensor[]
  diseasesOf: (sensor: Pick<Sensor, 'address'>) => Diseases
}

/** The tabs and their widgets on a board of one width. What is changed is stored at once; a phone changes nothing. */
export function useBoard({ stored, columns, isMobile, sensors, diseasesOf }: BoardGround) {
  const tabs = ref<BoardTab[]>([])
  const widgetsData = shallowReactive<Record<string, BoardWidget[]>>({})

  function open(): void {
    const opening = openBoard(stored.kept, { sensors: sensors(), diseasesOf, columns, isMobile })
    for (const id of Object.keys(widgetsData)) delete widgetsData[id]
    for (const [id, widgets] of Object.entries(opening.widgets)) widgetsData[id] = widgets.map(asWidget)
    tabs.value = opening.tabs
    if (isMobile) return
    const { fresh, grown, channels, added } = opening
    for (const id of new Set([...fresh, ...grown])) saveStateGrid(id)
    if (fresh.length || channels.length) {
      stored.saveTabs(tabs.value)
      stored.saveSensorsIds([...fresh, ...channels])
    }
    if (added.length) stored.saveOverviewIds(added, columns)
  }
  const saveStateGrid = (tabId: string) => stored.saveGrid(columns, tabId, widgetsData[tabId] ?? [])
  const saveTabs = () => stored.saveTabs(tabs.value)
  function setWidgets(tabId: string, widgets: BoardWidget[]): void {
    widgetsData[tabId] = widgets
    saveStateGrid(tabId)
  }
  open()

  // whoever has just connected a station waits for it here, and for all that it begins to tell
  watch(() => JSON.stringify(sensors().map(({ _id, sensors }) => [_id, sensors])), open)
  const sensorOf = (tab: BoardTab) => sensors().find(({ _id }) => _id === tab.id)
  watch(
    () => JSON.stringify(sensors().map(({ name }) => name)),
    () => (tabs.value = tabs.value.map(tab => named(tab, sensorOf(tab)))),
  )

  return {
    tabs,
    widgetsData,
    saveTabs,
    setWidgets,

    addTab(): string {
      const nameOf = (number: number) => t('sensors.board.ownTab', { number })
      let number = 1
      while (tabs.value.some(({ name }) => name === nameOf(number))) number++
      const id = randomId()
      tabs.value.push({ id, name: nameOf(number), locked: false, custom: true })
      widgetsData[id] = []
      saveTabs()
      return id
    },
    removeTab(tabId: string): void {
      tabs.value = tabs.value.filter(({ id }) => id !== tabId)
      delete widgetsData[tabId]
      saveTabs()
      stored.deleteTab(tabId)
    },
    moveTab(tabId: string, by: number): void {
      const from = tabs.value.findIndex(({ id }) => id === tabId)
      tabs.value = moved(tabs.value, from, from + by)
      saveTabs()
    },
    resetTabs(): void {
      stored.resetSettings()
      open()
    },

    /** A single one goes where there is room, several below all others. */
    addWidget(tabId: string, groups: readonly (readonly Content[])[]): BoardWidget[] {
      const present = widgetsData[tabId] ?? []
      const single = groups.length === 1 && groups[0]!.length === 1 ? groups[0]![0] : undefined
      const placed = single ? [fitted(single, present, columns)] : arranged(groups, columns, bottomOf(present))
      const added = placed.map(asWidget)
      setWidgets(tabId, [...present, ...added])
      return added
    },
    removeWidget(tabId: string, widgetId: string): void {
      setWidgets(
        tabId,
        (widgetsData[tabId] ?? []).filter(({ _id }) => _id !== widgetId),
      )
    },
    placeWidgets(tabId: string, places: ReadonlyMap<string, Places>): void {
      setWidgets(
        tabId,
        (widgetsData[tabId] ?? []).map(widget => ({ ...widget, ...places.get(widget._id) })),
      )
    },
  }
}
