/** How things are dragged. A finger that only scrolls drags nothing, and a press stays one. */
export const dragSettings = {
  animation: 150,
  forceFallback: true,
  fallbackTolerance: 10,
  delay: 150,
  delayOnTouchOnly: true,
  scroll: false,
}

/** Columns, in lists and by their headings. */
export const columnDragSettings = () => ({
  ...dragSettings,
  scroll: true,
  scrollSensitivity: innerWidth > innerHeight ? 80 : 120,
  scrollSpeed: 20,
  group: 'headers',
})
