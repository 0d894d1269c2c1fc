// A page for builders, no part of the program: every widget in its states.
// node_modules/.bin/vite --config src/widgets/page/vite.config.ts
import { createApp } from 'vue'
import { createStore } from 'vuex'
import { openRouter } from '../../platform/browser.ts'
import { addTexts } from '../../platform/data.ts'
import { createKit } from '../../platform/kit/browser/vuetify.ts'
import WidgetsPage from './WidgetsPage.vue'

const catalogues = import.meta.glob<Record<string, string>>('../../*/texts/cs.json', { eager: true, import: 'default' })
for (const texts of Object.values(catalogues)) addTexts('cs', texts)

const router = openRouter({
  name: 'widgets',
  path: '/',
  layout: '',
  open: true,
  page: () => import('./WidgetsPage.vue'),
})
const store = createStore({ modules: { baseStore: { namespaced: true, state: { loading: false } } } })

createApp(WidgetsPage).use(createKit()).use(router).use(store).mount('#page')
