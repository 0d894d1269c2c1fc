// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, test, vi } from 'vitest'
import { defineComponent, h, reactive } from 'vue'
import { addAreas, area } from '../../platform/browser.ts'
import type { OpenMap } from './openMap.ts'
import { componentOf, layers, panels, startParts } from './mapParts.ts'

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted as well. Tests
 * grant a permission by adding it here, and it stays granted for those that follow.
 */
const rights = vi.hoisted(() => new Set<string>())
vi.mock('../../platform/data.ts', async original => ({
  ...(await original<object>()),
  // Replaces this one check; the rest of the module stays real.
  userIsInRoleOrIsCompanyAdmin: (permission: string) => rights.has(permission),
}))

const Gauge = defineComponent({ props: { mm: Number }, setup: props => () => h('p', `${props.mm} mm`) })
const look = { label: 'map.loading', icon: 'water_drop' }
const started: string[] = []

beforeAll(() => {
  const component = async () => ({ default: Gauge })
  addAreas([
    area({
      name: 'rain',
      map: {
        panels: [
          {
            ...look,
            name: 'rain',
            order: 30,
            component,
            // Reads the state anew whenever it is called, which lets the panel follow the map.
            props: async () => ({ default: ({ screen }: OpenMap) => ({ mm: screen.state.drawnFields }) }),
          },
          { ...look, name: 'secret', order: 10, may: 'sensors.edit', component },
        ],
        // Fails on purpose, for the test of areas that can't begin.
        start: () => Promise.reject(new Error('No signal')),
      },
    }),
    area({
      name: 'wind',
      map: {
        panels: [{ ...look, name: 'wind', order: 20, may: ['map.view', 'sensors.view'], component }],
        layers: [{ name: 'wind', label: 'map.loading', order: 1 }],
        start: async () => ({ default: () => started.push('wind') }),
      },
    }),
  ])
})

/**
 * The state has to be reactive, or a changed count would not draw the panel again.
 */
const map = {
  screen: { isOpen: () => true, state: reactive({ drawnFields: 3 }) },
} as unknown as OpenMap

// `wind` asks for either of two permissions, so `sensors.view` alone brings it in, and its order
// of 20 puts it before `rain` with 30. `secret` would come first with 10, but nobody grants
// `sensors.edit`.
test('tools of all areas stand in their order, and only those that the user may use', () => {
  const names = () => panels().map(({ name }) => name)
  expect(names()).toEqual(['rain'])
  rights.add('sensors.view')
  expect(names()).toEqual(['wind', 'rain'])
  expect(layers().map(({ name }) => name)).toEqual(['wind'])
})

// The last panel is `rain`, whether or not `wind` has been granted, as 30 is the highest order.
// Its component and its props both arrive through promises, so these are flushed before the text
// is read.
test('a panel follows what the map tells it', async () => {
  const panel = mount({ render: () => h('div', h(componentOf(panels().at(-1)!), { map })) })
  await flushPromises()
  expect(panel.text()).toBe('3 mm')
  map.screen.state.drawnFields = 4
  await flushPromises()
  expect(panel.text()).toBe('4 mm')
})

// `rain` is the area whose start is rejected: that has to end in exactly one error on the console,
// while `wind` still starts.
test('an area that can’t begin leaves the map to the others', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {})
  startParts(map)
  await flushPromises()
  expect(started).toEqual(['wind'])
  expect(told).toHaveBeenCalledOnce()
})
