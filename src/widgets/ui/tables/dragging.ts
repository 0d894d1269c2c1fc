/** How columns are dragged, in lists and by their headings. A finger that only scrolls drags nothing. */
export const dragSettings = () => ({
  animation: 150,
  forceFallback: true,
  fallbackTolerance: 10,
  delay: 150,
  delayOnTouchOnly: true,
  scroll: true,
  scrollSensitivity: innerWidth > innerHeight ? 80 : 120,
  scrollSpeed: 20,
  group: 'headers',
})
