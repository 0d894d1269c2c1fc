// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { reactive } from 'vue'
import { fieldPlot } from './fieldPlot.ts'
import type { LeftDrawing } from './leftDrawings.ts'
import { triangle } from './testing.ts'

/**
 * Hoisted because vi.mock is lifted above ordinary declarations; the mocked offerAgain gathers
 * here what a closing plot hands over.
 */
const left = vi.hoisted(() => [] as LeftDrawing[])
vi.mock('./leftDrawings.ts', () => ({ offerAgain: (_: unknown, drawing: LeftDrawing) => void left.push(drawing) }))
vi.mock('../../shell/offers.ts', () => ({ shpDownload: async () => undefined }))
// polygon is declared further down, which works because createPolygon reads it only when a test
// calls it.
vi.mock('./mapsHelpers.ts', () => ({ GoogleMapsHelpers: { createPolygon: () => ({ geometry: polygon }) } }))

const polygon = triangle()

/** The outline is drawn already. */
async function draw() {
  const nothing = () => undefined
  // Filled by enableDrawing with the plot's own callback, so that the test can hand over a
  // finished shape as the pencil would.
  let take: (drawn: object) => void = nothing
  const pencil = {
    drawnObjects: [] as object[],
    getDrawnObjects: () => [],
    removeAllDrawingManagerObjects: nothing,
    removePolygon: nothing,
    renderPolygon: nothing,
    disableDrawing: nothing,
    holdsWork: false,
    enableDrawing: (_: unknown, __: unknown, taking: typeof take) => void (take = taking),
  }
  const state = reactive({ editDrawing: false, activeBottomPanel: 'closed' })
  const fam = { getDrawingControl: () => pencil, removeObjects: nothing }
  const library = { orv_getGeoJson: () => polygon }
  const screen = { fam, state, library, openPanel: nothing, closeBottomPanel: nothing, onLeave: nothing }
  const plot = fieldPlot(screen as never, {} as never, nothing)
  plot.onEditDrawingClick()
  // The plot enables the pencil on the next tick after editDrawing turns true; before that, take
  // still does nothing.
  await flushPromises()
  take({ overlay: { getPath: () => ({ addListener: nothing }) } })
  // The outline appears only after a dynamic import of the helpers, so it is waited for rather
  // than expected at once.
  await vi.waitFor(() => expect(plot.fieldPlotModalProps().drawn).toBe(true))
  return plot
}
// Emptied in place, since the mock keeps hold of this very array.
beforeEach(() => void left.splice(0))

test.each([
  ['closed', false],
  ['taken away as a file and closed', true],
])('what was typed beside an outline comes back with it: %s', async (_, isTaken) => {
  const plot = await draw()
  const { onType, onDownload, onClose } = plot.fieldPlotModalProps()
  onType({ name: 'Lán ', code: '1001', square: '780-1100' })
  // A download alone would make the outline count as kept; the typed texts still make it unsaved,
  // so both rows expect the same.
  if (isTaken) await onDownload()
  expect(plot.isUnsaved()).toBe(true)
  // The watcher on editDrawing is synchronous, so the drawing is in the list as soon as this
  // returns, its name trimmed from 'Lán ' to 'Lán'.
  onClose()
  expect(left.map(({ name }) => name)).toEqual(['Lán'])
  const resume = vi.fn()
  left[0]!.resume({ drawing: { resume } } as never)
  // Matched in part, as the block also takes over whatever land_area a newly created field has.
  const block = expect.objectContaining({ ZKOD: '1001', CTVEREC: '780-1100' }) as object
  expect(resume).toHaveBeenCalledWith({ name: 'Lán', land: polygon, land_area: block })
})

test('an outline that was taken away as a file, and nothing else, is not asked for', async () => {
  const plot = await draw()
  const { onDownload, onClose } = plot.fieldPlotModalProps()
  await onDownload()
  // The outline on the map is the same object that was downloaded and all typed texts are blank,
  // so closing loses nothing.
  expect(plot.isUnsaved()).toBe(false)
  onClose()
  expect(left).toEqual([])
})
