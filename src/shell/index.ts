import { area, type Area, type StoresOf } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

const frame = () => import('./ui/frame/PageFrame.vue')

const stores = {
  baseStore: () => import('./store/baseStore.ts'),
  globalDialogStore: () => import('./store/globalDialogStore.ts'),
  onboardingStore: () => import('./store/onboarding/onboardingStore.ts'),
  sensorsStore: () => import('./store/sensorsStore.ts'),
} satisfies Area['stores']

declare module 'vue' {
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'shell',
  routes: [
    { name: 'home', path: '/', layout: 'Widget_layout', may: 'signedIn', page: () => import('./ui/HomePage.vue') },
    {
      name: 'profile',
      path: '/muj-ucet',
      title: 'Můj účet',
      layout: publicSettings.instance === 'navi' ? 'Darker_navi_layout' : 'Darker_background_layout',
      may: 'signedIn',
      page: () => import('./ui/profile/Profile_page.vue'),
    },
    // the plain start of the edition whose own screens are still to come
    {
      name: 'navigation',
      path: '/navigace',
      title: 'Navigace',
      layout: 'Fullscreen_navi_layout',
      may: 'signedIn',
      page: () => import('./ui/EditionStartPage.vue'),
    },
    {
      name: 'admin.users',
      path: '/admin/uzivatele',
      layout: 'Darker_background_layout',
      may: 'signedIn',
      redirect: 'companyUsers',
    },
  ],
  unbuiltPage: () => import('./ui/UnbuiltPage.vue'),
  notFoundPage: () => import('./ui/NotFoundPage.vue'),
  layouts: {
    layout: frame,
    Darker_background_layout: frame,
    Darker_navi_layout: frame,
    Nofooter_layout: frame,
    Profile_layout: frame,
    Fullscreen_layout: frame,
    Fullscreen_navi_layout: frame,
    Empty_layout: frame,
    Widget_layout: frame,
  },
  components: {
    FirstSteps: () => import('./ui/FirstSteps.vue'),
  },
  stores,
  storesAtStart: ['baseStore', 'globalDialogStore', 'onboardingStore'],
  start: app => void import('./store/page/run.ts').then(({ default: run }) => run(app)),
})
