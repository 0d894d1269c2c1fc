import { currentCaller, refusal } from '../../platform/data.ts'

/** Who is signed in lacks a right, and would look in vain for where to sign in. */
const refused = (key: string, code?: string) => () =>
  refusal(currentCaller().userId ? 'common.unauthorized' : key, code)()

/** What somebody is told who may not do what he asks for. */
export const Refusals = {
  signIn: refused('you_need_to_login'),
  edit: refused('you_need_to_login_or_be_invited_to_post_new_stories'),
  editCrops: refused('you_need_to_login_or_register_to_add_fields_crops', 'fieldsCrops.edit.unauthorized'),
  editGroups: refused('you_need_to_login_or_register_to_add_machines', 'fieldsGroups.edit.unauthorized'),
  editBuffers: refused('you_need_to_login_or_register_to_add_buffers', 'fieldBuffers.edit.unauthorized'),
  saveSettings: refused('you_need_to_for_this_action', 'machines.edit.unauthorized'),
}
