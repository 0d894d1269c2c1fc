import vue from '@vitejs/plugin-vue'
import { join } from 'node:path'
import { defineConfig } from 'vite'
import vuetify from 'vite-plugin-vuetify'

export default defineConfig({
  root: join(import.meta.dirname, 'src', 'app'),
  plugins: [vue(), vuetify({ autoImport: true })],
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
    },
  },
  // a lazy route's first visit would reload the page in development
  optimizeDeps: { include: ['vuetify/components/*'] },
  server: { fs: { allow: [import.meta.dirname] } },
})
