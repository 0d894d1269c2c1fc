import { refusal } from '../../platform/data.ts'

/** What somebody is told who may not do what he asks for. */
export const Refusals = {
  save: refusal('you_need_to_login_or_register_to_add_machines', 'machines.edit.unauthorized'),
  other: refusal('you_need_to_login_or_be_invited_to_post_new_stories'),
  search: refusal('you_need_to_login_or_register_to_search', 'search.unauthorized'),
  staff: refusal('unathorized_message', 'unauthorized.method'),
}
