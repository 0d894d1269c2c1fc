// A page for builders, no part of the program: every widget in its states.
// npx vite --config vite.config.ts src/widgets/page --port 5199
import { createApp } from 'vue'
import { createKit } from '../../platform/kit/browser/vuetify.ts'
import { addTexts } from '../../platform/data.ts'
import WidgetsPage from './WidgetsPage.vue'

const catalogues = import.meta.glob<Record<string, string>>('../../*/texts/cs.json', { eager: true, import: 'default' })
for (const texts of Object.values(catalogues)) addTexts('cs', texts)

createApp(WidgetsPage).use(createKit()).mount('#page')
