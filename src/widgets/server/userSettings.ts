import { answer } from '../../platform/server.ts'
import { defaultFilterSetId, UserSettingsApi } from '../data/userSettings.ts'

answer(UserSettingsApi.getUserDefaultFilterSet, ({ filterSetType }) => defaultFilterSetId(filterSetType))
