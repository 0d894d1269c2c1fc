import { area } from '../platform/browser.ts'

const layout = 'Accounts_layout'

export default area({
  name: 'accounts',
  layouts: { [layout]: () => import('./ui/AccountsLayout.vue') },
  routes: [
    {
      name: 'signin',
      path: '/prihlaseni',
      title: 'Přihlášení',
      layout,
      open: true,
      page: () => import('./ui/SignInPage.vue'),
    },
    {
      name: 'join',
      path: '/novy-ucet',
      title: 'Nový účet',
      layout,
      open: true,
      page: () => import('./ui/SignUpPage.vue'),
    },
    {
      name: 'forgotPwd',
      path: '/nove-heslo',
      title: 'Zapomenuté heslo',
      layout,
      open: true,
      page: () => import('./ui/ForgotPasswordPage.vue'),
    },
    {
      name: 'resetPwd',
      path: '/nastavit-heslo/:token',
      title: 'Nové heslo',
      layout,
      open: true,
      page: () => import('./ui/SetPasswordPage.vue'),
    },
    {
      name: 'enroll',
      path: '/novy-uzivatel/:token',
      title: 'Nový uživatel',
      layout,
      open: true,
      page: () => import('./ui/SetPasswordPage.vue'),
    },
    {
      name: 'changePwd',
      path: '/zmena-hesla',
      title: 'Změna hesla',
      layout,
      page: () => import('./ui/ChangePasswordPage.vue'),
    },
  ],
})
