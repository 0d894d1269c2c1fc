import { createApp, watch } from 'vue'
import {
  addAreas,
  type Area,
  areas,
  loadFirstStores,
  openRoad,
  openRouter,
  openUploads,
  partsNeed,
  startMirror,
  startSession,
  store,
  userId,
  whenNeeded,
} from '../platform/browser.ts'
import { loadFrameIcons, loadIcons } from '../platform/kit/browser/icons.ts'
import { createKit } from '../platform/kit/browser/vuetify.ts'
import Frame from './Frame.vue'
import { openOffline } from './offline/register.ts'
import { allTexts, firstPageTexts } from './texts.ts'

const found = import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })
addAreas(Object.values(found))

startMirror()
openRoad()
openUploads()
startSession()

const router = openRouter()
/** What the program opens with, and the step on the way there. */
const FIRST_PAGES = new Set<unknown>(['home', 'activities'])
router.beforeResolve(async to => {
  // a record that the address asks for opens over them
  const isAlone = FIRST_PAGES.has(to.name) && !Object.keys(to.query).length
  const texts = isAlone ? firstPageTexts : allTexts
  // strangers read there what else only the farm does
  if (to.name === 'widget') await allTexts()
  if (!to.meta.open) await Promise.all([texts(), loadFirstStores(), loadFrameIcons()])
})
/** The other words and icons come once the first page stands, or as soon as somebody does something there. */
const stopWaiting = router.afterEach(to => {
  if (to.meta.open || to.name === 'home') return
  stopWaiting()
  // whatever needs them asks again
  const load = () => {
    partsNeed(allTexts)
    allTexts().catch(() => undefined)
    loadIcons()
    // whoever has lost the signal since still chooses the type of a work in the list
    import('vuetify/components/VSelect').catch(() => undefined)
  }
  setTimeout(load, 4000)
  for (const act of ['pointerdown', 'keydown']) addEventListener(act, load, { once: true, capture: true })
})
/** Whatever the farm's pages need sets out at once: over a weak line each turn of waiting counts. */
function setOut(): void {
  void loadFirstStores()
  firstPageTexts().catch(() => undefined)
}
watch(userId, id => void (id && setOut()), { immediate: true })

const app = createApp(Frame).use(createKit()).use(store).use(router)
for (const { components = {}, start } of areas) {
  for (const [name, load] of Object.entries(components)) app.component(name, whenNeeded(load))
  start?.(app)
}
app.mount('#app')
openOffline()
