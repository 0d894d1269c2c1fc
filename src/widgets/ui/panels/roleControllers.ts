/*
 * Makes variants of Role_controller that differ in their groups, which are spread last and so win
 * over an attribute of that name; User_controller passes undefined.
 */
import { type FunctionalComponent, h } from 'vue'
import Role_controller from './Role_controller.vue'

const controller =
  (groups?: readonly string[]): FunctionalComponent<{ targetTemplate: string }> =>
  (_, { attrs }) =>
    h(Role_controller, { ...(attrs as { targetTemplate: string }), groups })

export const User_controller = controller()
export const Admin_controller = controller(['admins'])
export const Reports_controller = controller(['reports'])
export const Sales_controller = controller(['admins', 'sales'])
