// temporary
import { createApp, defineAsyncComponent, h } from 'vue'
import { createStore } from 'vuex'
import {
  openRoad,
  openRouter,
  signIn,
  startMirror,
  startSession,
  userId,
  user,
  storageArea,
} from '../../platform/browser.ts'
import { addTexts } from '../../platform/data.ts'
import { createKit } from '../../platform/kit/browser/vuetify.ts'
import { VApp, VMain } from 'vuetify/components'
import ToastPanel from '../ui/ToastPanel.vue'
import { components } from '../ui/registered.ts'
import Example from './shown/ExampleFilteredList.vue'
import { UserSettingsApi } from '../data/userSettings.ts'
import { FilterSetsApi, FilterSets } from '../data/filterSets.ts'
const catalogues = import.meta.glob<Record<string, string>>('../../*/texts/cs.json', { eager: true, import: 'default' })
for (const texts of Object.values(catalogues)) addTexts('cs', texts)
startMirror()
openRoad()
startSession()
const router = openRouter({
  name: 'widgets',
  path: '/',
  layout: '',
  open: true,
  page: () => import('./shown/ExampleFilteredList.vue') as never,
})
import AttachmentList from '../ui/tables/AttachmentList.vue'
import ColumnsDialog from '../ui/tables/TableColumnSettingsDialog.vue'
import { Attachments } from '../data/attachments.ts'
import { openUploads } from '../../platform/browser.ts'
openUploads()
const heads = [{ text: 'Datum', value: 'date' }, { text: 'Litry', value: 'l' }, { text: 'Stroj', value: 'm' }, { text: '', value: 'actions' }]
const shownNow = () => location.hash === '#att' ? h(AttachmentList, { context: 'rental', contextId: 'x' })
  : location.hash === '#cols' ? h(ColumnsDialog as never, { value: true, headers: heads, user: user(), onSubmit: () => console.warn('submit'), onCloseDialog: () => console.warn('closed') })
  : h(Example)
Object.assign(window, { Attachments })
const app = createApp({
  render: () =>
    h(VApp, () => h(VMain, () => [h(ToastPanel), user() ? h('div', { class: 'page' }, shownNow()) : 'nobody'])),
})
  .use(createKit())
  .use(router)
  .use(createStore({}))
for (const [n, load] of Object.entries(components!)) app.component(n, defineAsyncComponent(load))
app.mount('#app')
Object.assign(window, { signIn, userId, user, storageArea, UserSettingsApi, FilterSetsApi, FilterSets })
