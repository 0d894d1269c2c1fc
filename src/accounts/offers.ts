// What other areas may use of accounts. Templates know these components by their names, too.
export { default as BeamerHeaderLauncher } from './ui/helpDesk/BeamerHeaderLauncher.vue'
export { default as IntercomHeaderLauncher } from './ui/helpDesk/IntercomHeaderLauncher.vue'
export { default as PasswordField } from './ui/PasswordField.vue'
export { default as RoleSwitch } from './ui/menu/RoleSwitch.vue'
export { default as UserSwitcher } from './ui/menu/UserSwitcher.vue'
