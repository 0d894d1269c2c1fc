import { as, currentCaller, flag, method, record, text, unauthorized, Users } from '../../platform/data.ts'
import { Refusals } from './refusals.ts'

/** How a user likes the list of fields. */
export const FieldsSettingsSchema = record({
  _id: text(),
  showTable: flag().optional(),
  /** "sizeDesc" or "landAreaAsc". */
  defaultSort: text().max(50).optional(),
})

export const FieldsSettingsApi = {
  createOrUpdateSettings: method('Orvana_FieldsSettings_SubmitSettings', {
    args: [FieldsSettingsSchema],
    may: 'signedIn',
    refused: Refusals.saveSettings,
    run({ _id, showTable, defaultSort }) {
      const { userId } = currentCaller()
      if (_id !== userId) throw unauthorized()
      const chosen = {
        ...(typeof showTable === 'boolean' && { 'profile.fields.showTable': showTable }),
        ...(defaultSort && { 'profile.fields.defaultSort': defaultSort }),
      }
      if (Object.keys(chosen).length) Users.update(userId, { $set: chosen })
    },
  }),
  getSettings: method('Orvana_FieldsSettings_GetSettings', {
    args: [],
    may: 'signedIn',
    refused: () => undefined,
    on: 'server',
    gives: as<{ showTable?: boolean; defaultSort?: string } | undefined>(),
  }),
}
