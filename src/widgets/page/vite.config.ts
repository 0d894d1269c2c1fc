import vue from '@vitejs/plugin-vue'
import { join } from 'node:path'
import { defineConfig } from 'vite'
import vuetify from 'vite-plugin-vuetify'

const house = join(import.meta.dirname, '..', '..', '..')

export default defineConfig({
  root: import.meta.dirname,
  cacheDir: join(house, '.cache', 'widgets'),
  plugins: [vue(), vuetify({ autoImport: true })],
  optimizeDeps: { include: ['vuetify/components/*'] },
  server: { port: 5199, fs: { allow: [house] } },
})
