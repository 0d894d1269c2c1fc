import { createApp, defineAsyncComponent } from 'vue'
import { createKit } from '../platform/kit/browser/vuetify.ts'
import {
  addAreas,
  type Area,
  areas,
  openRoad,
  openRouter,
  openUploads,
  startMirror,
  startSession,
} from '../platform/browser.ts'
import Frame from './Frame.vue'
import { allTexts } from './texts.ts'

const found = import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })
addAreas(Object.values(found))

startMirror()
openRoad()
openUploads()
startSession()

const router = openRouter({
  name: 'notFound',
  path: '/',
  layout: 'Darker_background_layout',
  open: true,
  page: () => import('./NotFoundPage.vue'),
})
router.beforeResolve(async to => {
  if (!to.meta.open) await allTexts()
})

const app = createApp(Frame).use(createKit()).use(router)
for (const { components = {}, start } of areas) {
  for (const [name, load] of Object.entries(components)) app.component(name, defineAsyncComponent(load))
  start?.(app)
}
app.mount('#app')
