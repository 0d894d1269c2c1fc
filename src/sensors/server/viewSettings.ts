import { Users } from '../../accounts/data/users.ts'
import { currentCaller } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import {
  type BoardSettings,
  PredictionsSettingsApi,
  Sensors2SettingsApi,
  SensorsSettingsApi,
} from '../data/viewSettings.ts'

type Kept = Partial<Record<'collapsed' | 'hidden', Record<string, string[]>>> & {
  filter?: { period?: string; aggType?: string }
}
const keptOf = (_id: string | undefined, area: 'sensors' | 'predictions') =>
  (Users.findOne(_id)?.profile?.[area] ?? {}) as Kept
/** Whomever a caller names, he gets what he has chosen himself. */
const own = () => keptOf(currentCaller().userId, 'sensors')

answer(SensorsSettingsApi.getSettings, ({ address }) => own().collapsed?.[address] ?? [])
answer(SensorsSettingsApi.getFilterSettings, () => own().filter ?? null)
answer(PredictionsSettingsApi.getSettings, ({ _id, address }) => keptOf(_id, 'predictions').collapsed?.[address] ?? [])
answer(PredictionsSettingsApi.getHidden, ({ _id, address }) => keptOf(_id, 'predictions').hidden?.[address] ?? [])
answer(
  Sensors2SettingsApi.getSettings,
  () => (Users.findOne(currentCaller().userId)?.profile?.sensors2new ?? {}) as BoardSettings,
)
