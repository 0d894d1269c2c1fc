import vue from '@vitejs/plugin-vue'
import { join } from 'node:path'
import { defineConfig, type Plugin } from 'vite'
import vuetify from 'vite-plugin-vuetify'

const house = join(import.meta.dirname, '..', '..', '..')

/** Links look for the routes of all areas; what those would open stays out, whole or half built. */
const withoutScreens: Plugin = {
  name: 'without-screens',
  enforce: 'pre',
  transform: (code, id) =>
    /[\\/]src[\\/](?!widgets)\w+[\\/]index\.ts$/.test(id)
      ? { code: code.replace(/\bimport\([^)]*\)/g, 'Promise.reject()'), map: null }
      : undefined,
}

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: join(house, '.cache', 'widgets'),
  plugins: [withoutScreens, vue(), vuetify({ autoImport: true })],
  optimizeDeps: { include: ['vuetify/components/*'] },
  // journeys open the page whole, so one file is the fastest
  build: { rolldownOptions: { output: { codeSplitting: false } } },
  server: { port: 5199, fs: { allow: [house] } },
})
