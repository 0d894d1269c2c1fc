// A page for builders, no part of the program: every widget in its states.
// node_modules/.bin/vite --config src/widgets/page/vite.config.ts
import { createApp } from 'vue'
import {
  addAreas,
  type Area,
  loginToken,
  openRoad,
  openRouter,
  startMirror,
  startSession,
  store,
  whenNeeded,
} from '../../platform/browser.ts'
import { addTexts } from '../../platform/data.ts'
import { createKit } from '../../platform/kit/browser/vuetify.ts'
import { components, stores } from '../ui/registered.ts'
import WidgetsPage from './WidgetsPage.vue'

const catalogues = import.meta.glob<Record<string, string>>('../../*/texts/cs.json', { eager: true, import: 'default' })
for (const texts of Object.values(catalogues)) addTexts('cs', texts)

startMirror()
openRoad()
// where somebody is signed in, the widgets speak with his server
if (loginToken()) startSession()
// links find their routes, and lead nowhere
const found = import.meta.glob<Area>('../../*/index.ts', { eager: true, import: 'default' })
const page = () => import('./WidgetsPage.vue')
const routes = Object.values(found).flatMap(area => area.routes ?? [])
addAreas([
  {
    name: 'widgets',
    routes: routes.map(({ page: _, redirect: __, ...route }) => ({ ...route, open: true, page })),
    unbuiltPage: page,
    notFoundPage: page,
  },
])
const router = openRouter()
store.registerModule('baseStore', { namespaced: true, state: { loading: false } })
for (const [name, load] of Object.entries(stores ?? {})) store.registerModule(name, (await load()).default)

const app = createApp(WidgetsPage).use(createKit()).use(router).use(store)
for (const [name, load] of Object.entries(components ?? {})) app.component(name, whenNeeded(load))
app.mount('#page')
