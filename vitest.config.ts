import vue from '@vitejs/plugin-vue'
import { defineConfig } from 'vitest/config'
import { LongestFirst } from './scripts/longestFirst.ts'

// rules of the law and of reports count in local days
process.env.TZ = 'Europe/Prague'

// farms of tests are given sample land and weather, unless a test connects a service
process.env.REGISTERS ??= 'sample'

// what is waited for comes late on a busy machine
const expectation = { poll: { timeout: 30_000 } }

export default defineConfig({
  plugins: [vue()],
  test: {
    environment: 'node',
    sequence: { sequencer: LongestFirst },
    // a test that has ended takes its page away while the component kit draws, or while the device's database still answers
    onUnhandledError: ({ message }) => (/^(document|localStorage) is not defined$/.test(message) ? false : undefined),
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          // each file begins anew in a thread for half of what a process takes
          pool: 'threads',
          include: ['src/**/*.test.ts', 'scripts/**/*.test.ts'],
          setupFiles: 'scripts/ownData.ts',
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: expectation,
          server: { deps: { inline: ['vuetify'] } },
        },
      },
      {
        test: {
          name: 'journeys',
          include: ['e2e/**/*.journey.ts'],
          globalSetup: 'e2e/help/setup.ts',
          testTimeout: 180_000,
          hookTimeout: 120_000,
          expect: expectation,
        },
      },
    ],
  },
})
