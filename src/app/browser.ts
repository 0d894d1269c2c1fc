import { createApp, watch } from 'vue'
import {
  addAreas,
  type Area,
  areas,
  loadFirstStores,
  openRoad,
  openRouter,
  openUploads,
  startMirror,
  startSession,
  store,
  userId,
  whenNeeded,
} from '../platform/browser.ts'
import { createKit } from '../platform/kit/browser/vuetify.ts'
import Frame from './Frame.vue'
import { openOffline } from './offline/register.ts'
import { allTexts } from './texts.ts'

const found = import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })
addAreas(Object.values(found))

startMirror()
openRoad()
openUploads()
startSession()

const router = openRouter()
router.beforeResolve(async to => {
  if (!to.meta.open) await Promise.all([allTexts(), loadFirstStores()])
})
/** Whatever the farm's pages need sets out at once: over a weak line each turn of waiting counts. */
function setOut(): void {
  void loadFirstStores()
  // the page that needs them asks again
  allTexts().catch(() => undefined)
}
watch(userId, id => void (id && setOut()), { immediate: true })

const app = createApp(Frame).use(createKit()).use(store).use(router)
for (const { components = {}, start } of areas) {
  for (const [name, load] of Object.entries(components)) app.component(name, whenNeeded(load))
  start?.(app)
}
app.mount('#app')
openOffline()
