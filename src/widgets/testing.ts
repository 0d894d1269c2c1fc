// For tests that draw components: the kit, and what it looks for in a window that jsdom's doesn't have.
import { vi } from 'vitest'
import { createVuetify } from 'vuetify'
import * as components from 'vuetify/components'

vi.stubGlobal(
  'ResizeObserver',
  class {
    observe() {}
    unobserve() {}
    disconnect() {}
  },
)
vi.stubGlobal('visualViewport', new EventTarget())

/** Among the plugins of whatever is mounted. */
export const kit = () => createVuetify({ components })
