import { Users } from '../../accounts/data/users.ts'
import { as, currentCaller, flag, list, method, number, record, text, whole } from '../../platform/data.ts'
import { isAggType } from './measurements.ts'

/** It becomes a step of the path under which the entry is kept. */
const step = () =>
  text()
    .max(100)
    .pattern(/^(?!__proto__$)[\w-]+$/)
const names = () => list(text().max(200)).max(500)
const ofUser = record({ _id: text() })
const ofStation = record({ _id: text(), address: step() })

/** Callers name themselves; another's settings are not theirs to write. */
function store(entries: Record<string, unknown>, _id = currentCaller().userId): void {
  if (_id !== currentCaller().userId) return
  Users.update(_id, {
    $set: Object.fromEntries(Object.entries(entries).map(([path, value]) => [`profile.${path}`, value])),
  })
}
const drop = (path: string) => void Users.update(currentCaller().userId, { $unset: { [`profile.${path}`]: true } })

const writes = { may: 'signedIn' } as const
/** A public widget hides what its owner has hidden. */
const reads = { may: 'everyone', on: 'server' } as const
const readsOwn = { may: 'signedIn', on: 'server' } as const

export const SensorsSettingsApi = {
  createOrUpdateSettings: method('Orvana_SensorsSettings_SubmitSettings', {
    args: [record({ _id: text(), address: step(), collapsed: names() })],
    ...writes,
    run: ({ _id, address, collapsed }) => store({ [`sensors.collapsed.${address}`]: collapsed }, _id),
  }),
  getSettings: method('Orvana_SensorsSettings_GetSettings', { args: [ofStation], ...readsOwn, gives: as<string[]>() }),
  createOrUpdateFilterSettings: method('Orvana_SensorsFilterSettings_SubmitSettings', {
    args: [
      record({
        _id: text(),
        filter: record({ period: text().max(50).optional(), aggType: text().max(50).optional() }),
      }),
    ],
    ...writes,
    run({ _id, filter: { period, aggType } }) {
      // dates of one's own are soon the wrong ones
      if (period === 'custom') return
      store(
        {
          ...(period && { 'sensors.filter.period': period }),
          ...(isAggType(aggType) && { 'sensors.filter.aggType': aggType }),
        },
        _id,
      )
    },
  }),
  getFilterSettings: method('Orvana_SensorsFilterSettings_GetSettings', {
    args: [ofUser],
    ...readsOwn,
    gives: as<{ period?: string; aggType?: string } | null>(),
  }),
}

export const PredictionsSettingsApi = {
  createOrUpdateSettings: method('Orvana_PredictionsSettings_SubmitSettings', {
    args: [record({ _id: text(), address: step(), collapsed: names() })],
    ...writes,
    run: ({ _id, address, collapsed }) => store({ [`predictions.collapsed.${address}`]: collapsed }, _id),
  }),
  createOrUpdateHidden: method('Orvana_PredictionsSettings_SubmitHidden', {
    args: [record({ _id: text(), address: step(), hidden: names() })],
    ...writes,
    run: ({ _id, address, hidden }) => store({ [`predictions.hidden.${address}`]: hidden }, _id),
  }),
  getSettings: method('Orvana_PredictionsSettings_GetSettings', { args: [ofStation], ...reads, gives: as<string[]>() }),
  getHidden: method('Orvana_PredictionsSettings_GetHidden', { args: [ofStation], ...reads, gives: as<string[]>() }),
}

/** A tab of the board: the overview, a sensor's own, or one that somebody has added. */
export interface BoardTab {
  id: string
  name: string
  locked?: boolean
  custom?: boolean
  /** Somebody has given it a name; without one it bears that of its sensor. */
  isNamed?: boolean
}
/** Where a widget stands, in columns and rows of a board of so many columns. */
export interface WidgetState {
  type: string
  sensorId?: string
  sensorDataType?: string
  sensorPredictionId?: number
  pos: { x: number; y: number }
  size: { x: number; y: number }
}
/** The whole board; a number stands for the columns that a layout was made for. */
export interface BoardSettings {
  usersFirstSensorFlag?: boolean
  tabs?: BoardTab[]
  /** Tabs that were laid out once, and their sensors' channels; whoever removes one doesn't get it back. */
  sensors?: string[]
  overviews?: Record<string, string[]>
  [gridSize: `${number}`]: Record<string, WidgetState[]>
}

const columns = () => whole().min(1).max(200)
const point = record({ x: number(), y: number() })
const widget = record({
  type: text().max(50),
  sensorId: text().max(50).optional(),
  sensorDataType: text().max(50).optional(),
  sensorPredictionId: number().optional(),
  pos: point,
  size: point,
})
const tab = record({
  id: step(),
  name: text().max(200),
  locked: flag().optional(),
  custom: flag().optional(),
  isNamed: flag().optional(),
})

export const Sensors2SettingsApi = {
  createOrUpdateSettings: method('Orvana_Sensors2Settings_SubmitSettings', {
    args: [record({ gridSize: columns(), tabId: step(), state: list(widget).max(500) })],
    clean: true,
    ...writes,
    run: ({ gridSize, tabId, state }) => store({ [`sensors2new.${gridSize}.${tabId}`]: state }),
  }),
  resetSettings: method('Orvana_Sensors2Settings_ResetSettings', {
    args: [],
    ...writes,
    run: () => drop('sensors2new'),
  }),
  createOrUpdateTabs: method('Orvana_Sensors2Settings_SubmitTabs', {
    args: [record({ tabs: list(tab).max(200), known: list(text().max(100)).max(400).optional() })],
    clean: true,
    ...writes,
    run({ tabs, known }) {
      // those that another window has added since
      const stored = (Users.findOne(currentCaller().userId)?.profile?.sensors2new?.tabs ?? []) as unknown as BoardTab[]
      const others = known ? stored.filter(({ id }) => !known.includes(id)) : []
      store({ 'sensors2new.tabs': [...tabs, ...others] })
    },
  }),
  createOrUpdateSensors: method('Orvana_Sensors2Settings_SubmitSensors', {
    args: [record({ sensors: list(text().max(50)).max(5000) })],
    ...writes,
    run: ({ sensors }) => store({ 'sensors2new.sensors': sensors }),
  }),
  createOrUpdateOverviews: method('Orvana_Sensors2Settings_SubmitOverviews', {
    args: [record({ sensors: list(text().max(50)).max(500), gridSize: columns() })],
    ...writes,
    run: ({ sensors, gridSize }) => store({ [`sensors2new.overviews.${gridSize}`]: sensors }),
  }),
  deleteTab: method('Orvana_Sensors2Settings_DeleteTab', {
    args: [record({ gridSize: columns(), tabId: step() })],
    ...writes,
    run: ({ gridSize, tabId }) => drop(`sensors2new.${gridSize}.${tabId}`),
  }),
  getSettings: method('Orvana_Sensors2Settings_GetSettings', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<BoardSettings>(),
  }),
}
