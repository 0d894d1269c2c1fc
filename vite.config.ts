import vue from '@vitejs/plugin-vue'
import { join } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import vuetify from 'vite-plugin-vuetify'
import { cutFonts } from './scripts/fonts.ts'
import { straightToOffers } from './scripts/offers.ts'

/** What is needed together comes in one file: a hundred small ones weigh more, and each waits for its turn. */
const together = {
  visitor: ['accounts/ui/AccountsLayout.vue', 'accounts/ui/SignInPage.vue', 'shell/store/page/run.ts'],
  farm: [
    'platform/kit/browser/frame-icons.json',
    'shell/ui/frame/PageFrame.vue',
    'shell/ui/HomePage.vue',
    'shell/store/baseStore.ts',
    'shell/store/globalDialogStore.ts',
    'shell/store/userActivities.ts',
    'shell/store/onboarding/onboardingStore.ts',
    'shell/store/onboarding/process.ts',
    'people/store/usersStore.ts',
    'eagri/data/codeLists/index.ts',
    'widgets/store/filterSetsStore.ts',
    'activities/store/activitiesStore.ts',
    'activities/store/toolbarStore.ts',
    'activities/store/tableStore.ts',
    'activities/ui/list/Activities_list_page.vue',
    'activities/ui/proposals/ProposalsNotice.vue',
    'definitions/ui/own/Crops_colors_styles.vue',
  ],
}
/** Those whose weight is watched. */
const named = new Set([...Object.keys(together), 'index', 'texts'])
/** The store decides only at run time whether its tools for developers are wanted, so everybody would load them. */
const withoutStoreTools: Plugin = {
  name: 'without-store-tools',
  apply: 'build',
  transform: (code, id) => (/[\\/]vuex[\\/]dist/.test(id) ? code.replace('if (useDevtools)', 'if (false)') : undefined),
}
/**
 * The kit measures each progress bar as it is made, and every field has one. That lays out the page there and then, and
 * tells nothing: whether a bar is in sight is told by the observer a moment later.
 */
const withoutMeasuring: Plugin = {
  name: 'without-measuring',
  apply: 'build',
  transform: (code, id) =>
    /[\\/]useIntersectionObserver[\\/]index/.test(id) ? code.replace('immediate: true', 'immediate: false') : undefined,
}
/** The kit brings its English words, whatever language is chosen. */
const withoutEnglish: Plugin = {
  name: 'without-english',
  apply: 'build',
  transform: (_, id) => (/[\\/]vuetify[\\/]lib[\\/]locale[\\/]en\.js$/.test(id) ? 'export default {}' : undefined),
}
const source = join(import.meta.dirname, 'src').replaceAll('\\', '/')
/** Neighbours in an area are opened one after another: what they need comes in one file. */
function folderOf(id: string): string | undefined {
  const [, area, folder] = /[\\/]src[\\/](\w+)[\\/](?:ui|store|data)[\\/]([\w-]+)[\\/]/.exec(id) ?? []
  return area && `${area}-${folder}`
}

export default defineConfig({
  root: join(import.meta.dirname, 'src', 'app'),
  plugins: [
    straightToOffers,
    withoutStoreTools,
    withoutMeasuring,
    withoutEnglish,
    cutFonts,
    vue(),
    vuetify({ autoImport: true }),
  ],
  build: {
    outDir: join(import.meta.dirname, 'dist'),
    emptyOutDir: true,
    target: 'es2022',
    manifest: true,
    sourcemap: false,
    rolldownOptions: {
      treeshake: {
        // who takes one component from an area's offers doesn't load the others
        moduleSideEffects: [{ test: /\.vue$|[\\/]offers\.ts$/, sideEffects: false }],
      },
      output: {
        // the first file lists the thousand others, and each sign of their names is loaded with it
        chunkFileNames: ({ name }) => (named.has(name) ? 'assets/[name]-[hash].js' : 'assets/[hash:7].js'),
        assetFileNames: ({ names: [file = ''] }) =>
          file.endsWith('.css') && !named.has(file.slice(0, -4))
            ? 'assets/[hash:7].css'
            : 'assets/[name]-[hash][extname]',
        codeSplitting: {
          // each takes along what its files import, as far as no earlier one has it
          groups: [
            { name: 'start', tags: ['$initial'], priority: 5 },
            ...Object.entries(together).map(([name, files], i) => ({
              name,
              test: (id: string) => files.some(file => id.replaceAll('\\', '/') === `${source}/${file}`),
              priority: 4 - i,
            })),
            { name: 'texts', test: /[\\/](widgets|activities|fields|eagri|crops)[\\/]texts[\\/]/, priority: 2 },
            { name: 'words', test: /[\\/]texts[\\/]\w+\.json$/, priority: 1 },
            { name: folderOf, test: id => !!folderOf(id), priority: 0 },
          ],
        },
      },
    },
  },
  // a lazy route's first visit would reload the page in development
  optimizeDeps: { include: ['vuetify/components/*'] },
  server: { fs: { allow: [import.meta.dirname] } },
})
