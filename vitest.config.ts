import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'

// rules of the law and of reports count in local days
process.env.TZ = 'Europe/Prague'

export default defineConfig({
  plugins: [vue()],
  test: {
    include: ['src/**/*.test.ts', 'scripts/**/*.test.ts'],
    environment: 'node',
    testTimeout: 20_000,
    server: { deps: { inline: ['vuetify'] } },
  },
})
