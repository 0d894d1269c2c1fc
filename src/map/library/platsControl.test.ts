// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import type { ExtGoogleMap } from './extGoogleMap.ts'
import { useMaps } from './maps.ts'
import { PlatsControl } from './platsControl.ts'
import { MVCObject } from '../engine/mvc.ts'

/**
 * vi.mock is hoisted above the imports, so the array its class writes to has to be hoisted with
 * it.
 */
const hatched = vi.hoisted((): string[] => [])
vi.mock('./polyLineFill.ts', () => ({
  PolyLineFill: class {
    constructor(...[, , , fill]: [string, object, object, string]) {
      hatched.push(fill)
    }
    /**
     * The control calls this on each hatching when heights change; the test reads heights from the
     * click shapes.
     */
    setZIndex() {}
  },
}))

class FakePolygon extends MVCObject {
  zIndex = 0
  constructor(options: object) {
    super()
    this.setOptions(options)
  }
  /**
   * Options become plain fields, so a later setOptions({ zIndex: 3 }) overwrites the zIndex read
   * in the last test.
   */
  setOptions(options: object) {
    Object.assign(this, options)
  }
}

let control: PlatsControl
beforeEach(() => {
  // Emptied in place, because the mocked class keeps writing to this same array.
  hatched.length = 0
  useMaps({ Polygon: FakePolygon } as never)
  const nothing = () => {}
  control = new PlatsControl({
    controls: [],
    createInfoWindow: () => new MVCObject(),
    attach: nothing,
    registerMapObject: nothing,
  } as unknown as ExtGoogleMap)
})

const [green, red, blue, grey] = ['#00CE00', '#DD0000', '#0092ff', '#dddddd']
const at = { plat_code: '45/2', cadastral_community_code: '643205' }
const ended = { _id: 'old', plats: at, valid_to: new Date(2020, 0) }
const running = { _id: 'new', plats: at }

// One valid lease among [ended, running] is enough for green. A lease on 45 is none on 45/2, and
// plain turns even a running one grey.
test.each([
  ['its own', [at], [ended], {}, green],
  ['leased, after a lease that has ended', [], [ended, running], {}, green],
  ['under a lease that has ended', [], [ended], {}, red],
  ['on a property sheet only', [], [], { colour: blue }, blue],
  ['leased, and on a sheet', [], [running], { colour: blue }, green],
  ['nothing to the farm', [], [{ ...running, plats: { ...at, plat_code: '45' } }], {}, grey],
  ['leased, while the whole view is shown', [], [running], { plain: true }, grey],
])('a parcel that is %s', (_, own, leases, { plain, colour }: { plain?: boolean; colour?: string }, expected) => {
  const polygon = { type: 'Polygon' as const, coordinates: [[]] }
  // stateHelper's cache outlives the control, which is new for each test, so each case has an _id
  // of its own.
  const plat = { _id: expect.getState().currentTestName!, plat_code: '45/2', cadastral_area_code: '643205', polygon }
  const estates = own.map(parcel => ({ _id: 'estate', ...parcel }))
  control.addPlat(plat as never, leases, estates, null, undefined, undefined, undefined, plain, colour)
  expect(hatched).toEqual([expected])
})

test('parcels in the background leave clicks to the fields, those that come later too', () => {
  const polygon = { type: 'Polygon' as const, coordinates: [[]] }
  const add = (_id: string) => control.addPlat({ _id, plat_code: _id, polygon } as never, [], [], null)
  // The bare id finds the click shape; the hatching is kept under the id with _overlay.
  const heights = () => ['1', '2'].map(id => (control.plats.get(id) as unknown as FakePolygon).zIndex)
  const field = 0
  add('1')
  // Parcel 1 is already drawn and gets a new height; parcel 2 takes the height the control has
  // kept.
  control.showInBackground()
  add('2')
  expect(Math.max(...heights())).toBeLessThan(field)
  control.showInForeground()
  expect(Math.min(...heights())).toBeGreaterThan(field)
})
