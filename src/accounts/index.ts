/*
 * Registers the accounts area with the browser platform: its layout, the components it offers by
 * name, its routes and a start hook. Layout, components and pages are given as functions around
 * dynamic imports, so their modules load only once something calls for them. Each route also says
 * who may open it, visitors or signed-in users.
 */
import { area } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

/**
 * Serves both as the key under layouts and as the value in the routes, which must agree.
 */
const layout = 'Accounts_layout'

export default area({
  name: 'accounts',
  layouts: { [layout]: () => import('./ui/AccountsLayout.vue') },
  components: {
    BeamerHeaderLauncher: () => import('./ui/helpDesk/BeamerHeaderLauncher.vue'),
    IntercomHeaderLauncher: () => import('./ui/helpDesk/IntercomHeaderLauncher.vue'),
    RoleSwitch: () => import('./ui/menu/RoleSwitch.vue'),
    UserSwitcher: () => import('./ui/menu/UserSwitcher.vue'),
  },
  routes: [
    {
      name: 'signin',
      path: '/prihlaseni',
      title: 'Přihlášení',
      layout,
      may: 'everyone',
      page: () => import('./ui/SignInPage.vue'),
    },
    {
      name: 'join',
      path: '/novy-ucet',
      title: 'Nový účet',
      layout,
      may: 'everyone',
      page: () => import('./ui/SignUpPage.vue'),
    },
    {
      name: 'firm',
      path: '/firma',
      title: 'Firma',
      layout,
      may: 'signedIn',
      page: () => import('./ui/FirmPage.vue'),
    },
    {
      name: 'forgotPwd',
      path: '/nove-heslo',
      title: 'Zapomenuté heslo',
      layout,
      may: 'everyone',
      page: () => import('./ui/ForgotPasswordPage.vue'),
    },
    {
      name: 'resetPwd',
      path: '/nastavit-heslo/:token',
      title: 'Nové heslo',
      layout,
      may: 'everyone',
      // Open to everyone, because whoever sets a password by token can't be expected to be signed
      // in.
      page: () => import('./ui/SetPasswordPage.vue'),
    },
    {
      name: 'enroll',
      path: '/novy-uzivatel/:token',
      title: 'Nový uživatel',
      layout,
      may: 'everyone',
      // Shares its page with resetPwd; the two differ in route name, path and title.
      page: () => import('./ui/SetPasswordPage.vue'),
    },
    {
      name: 'changePwd',
      path: '/zmena-hesla',
      title: 'Změna hesla',
      layout,
      may: 'signedIn',
      page: () => import('./ui/ChangePasswordPage.vue'),
    },
    {
      name: 'leaveFarm',
      path: '/odejit-z-farmy',
      title: 'Odejít z farmy',
      layout,
      may: 'signedIn',
      page: () => import('./ui/LeaveFarmPage.vue'),
    },
    {
      name: 'support',
      path: '/podpora',
      title: 'Podpora',
      parent: 'profile',
      layout: 'layout',
      may: 'everyone',
      // Visitors may come here as well, in line with submitRequest, which takes requests from
      // everyone.
      page: () => import('./ui/support/SupportPage.vue'),
    },
  ],
  start() {
    // Without a chat id the module isn't even loaded. The import isn't awaited, so start returns
    // before the chat is running.
    if (publicSettings.helpDesk.chatId)
      void import('./ui/helpDesk/chat.ts').then(({ IntercomApi }) => IntercomApi.start())
  },
})
