import { refusal } from '../../platform/data.ts'

/** What somebody is told who may not do what he asks for. */
export const Refusals = {
  signIn: refusal('you_need_to_login'),
  edit: refusal('you_need_to_login_or_be_invited_to_post_new_stories'),
  editCrops: refusal('you_need_to_login_or_register_to_add_fields_crops', 'fieldsCrops.edit.unauthorized'),
  editGroups: refusal('you_need_to_login_or_register_to_add_machines', 'fieldsGroups.edit.unauthorized'),
  editBuffers: refusal('you_need_to_login_or_register_to_add_buffers', 'fieldBuffers.edit.unauthorized'),
  saveSettings: refusal('you_need_to_for_this_action', 'machines.edit.unauthorized'),
}
