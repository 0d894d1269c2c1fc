// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { useGoingBack } from './goingBack.ts'

// as the program's frame does before there is a router
addEventListener('popstate', step => {
  // A step that was prevented makes dispatchEvent return false, and the router then never hears of
  // it. This works only because the listener is added before the router adds its own.
  if (!dispatchEvent(new Event('step', { cancelable: true }))) step.stopImmediatePropagation()
})
const Page = defineComponent(() => () => null)
const routes = ['/stroje', '/stroje/zetor', '/pole'].map(path => ({ path, component: Page }))
const router = createRouter({ history: createWebHistory(), routes })
// Replacing adds no step, so "/stroje" is the first page, with nothing behind it.
await router.replace('/stroje')
const Frame = defineComponent(() => {
  useGoingBack()
  return () => null
})
// One frame, router and history serve all tests, so each has to end on "/stroje" with no window
// open.
mount(Frame, { global: { plugins: [router] } })

/** As the kit draws it: closed by Escape, if it is the highest. */
function openWindow(height: number, closes = true): HTMLElement {
  const window = document.createElement('div')
  window.className = 'v-overlay v-overlay--active'
  window.style.zIndex = String(height)
  // Without a scrim, a window that ignores Escape would not keep anybody on the page.
  window.innerHTML = '<div class="v-overlay__scrim"></div>'
  // The container is there because useGoingBack made it when the frame was mounted.
  document.querySelector('.v-overlay-container')!.append(window)
  const escape = ({ key }: KeyboardEvent) => {
    // With windows at 2400 and 2410 one Escape closes only the one at 2410.
    const isHighest = [...document.querySelectorAll<HTMLElement>('.v-overlay')].every(
      ({ style }) => Number(style.zIndex) <= height,
    )
    if (key === 'Escape' && closes && isHighest) setTimeout(() => window.remove())
  }
  addEventListener('keydown', escape)
  return window
}
/** Steps go through the browser, which takes its time. */
const becomes = (what: () => unknown[], expected: unknown[]) => expect.poll(what, { interval: 5 }).toEqual(expected)
const place = () => location.pathname

test('going back closes what lies over the page, the highest first, and then leaves the page', async () => {
  await router.push('/stroje/zetor')
  // as filters do, which are set in place
  await router.replace('/stroje/zetor?druh=traktor')
  const [form, choices] = [openWindow(2400), openWindow(2410)]
  history.back()
  await becomes(() => [place(), form.isConnected, choices.isConnected], ['/stroje/zetor', true, false])
  history.back()
  await becomes(() => [place(), form.isConnected], ['/stroje/zetor', false])
  history.back()
  await becomes(() => [place(), router.currentRoute.value.path], ['/stroje', '/stroje'])
})

test('a window that the key does not close stays, and the page with it', async () => {
  await router.push('/stroje/zetor')
  const window = openWindow(2400, false)
  // The key is sent only after the browser has been brought back to the page, so the place can be
  // checked as soon as it arrives.
  const pressed = new Promise(done => addEventListener('keydown', done, { once: true }))
  history.back()
  await pressed
  expect([place(), router.currentRoute.value.path]).toEqual(['/stroje/zetor', '/stroje/zetor'])
  window.remove()
  history.back()
  await becomes(() => [place()], ['/stroje'])
})

test('on the first page a window has a step of its own, and leaves none behind', async () => {
  const step = () => (history.state as { forWindow?: boolean }).forWindow
  const window = openWindow(2400)
  // The window is noticed by an observer, which runs after this code, so the step has to be waited
  // for.
  await becomes(() => [step()], [true])
  const { length } = history
  history.back()
  await becomes(() => [place(), window.isConnected, step()], ['/stroje', false, undefined])

  // its step lies ahead now, and leads nowhere
  history.forward()
  // Before the browser moves, the state is already what the next line expects, and that check
  // would pass too early.
  await new Promise(done => addEventListener('step', done, { once: true }))
  await becomes(() => [place(), step()], ['/stroje', undefined])

  const menu = openWindow(2000)
  await becomes(() => [step()], [true])
  // a link in it leads on
  void router.push('/pole')
  menu.remove()
  // The window's step is given back before the router adds "/pole", which takes its place: the
  // history is as long as it was with the window open.
  await becomes(() => [place(), history.length], ['/pole', length])
  history.back()
  await becomes(() => [place(), router.currentRoute.value.path, step()], ['/stroje', '/stroje', undefined])
})

test('a window that closes while the browser leaves the page does not call it back', async () => {
  const step = () => (history.state as { forWindow?: boolean }).forWindow
  const go = vi.spyOn(history, 'go')
  const window = openWindow(2400)
  await becomes(() => [step()], [true])
  window.remove()
  // The observer has not run yet, so the page is known to be leaving before the closed window is
  // noticed.
  dispatchEvent(new Event('beforeunload'))
  await new Promise(done => setTimeout(done))
  // The first turn was asked for before the observer set its own timer, so that timer has run only
  // after a second one.
  await new Promise(done => setTimeout(done))
  expect(go).not.toHaveBeenCalled()

  // it was a file to be stored, and the page is still here
  const next = openWindow(2400)
  await new Promise(done => setTimeout(done))
  next.remove()
  await becomes(() => [step()], [undefined])
  go.mockRestore()
})

test('a step that a slow browser takes late closes no window that was opened meanwhile', async () => {
  const step = () => (history.state as { forWindow?: boolean }).forWindow
  const menu = openWindow(2000)
  await becomes(() => [step()], [true])
  // The browser is asked to go back but doesn't move, as if it were very slow.
  const go = vi.spyOn(history, 'go').mockImplementation(() => {})
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  menu.remove()
  // the page learns of it in a turn of its own
  await Promise.resolve()
  // This runs the timer that asks for the step back and then the one of three seconds that gives
  // up waiting, so the step counts as overdue.
  vi.runAllTimers()
  vi.useRealTimers()
  expect(go).toHaveBeenCalledExactlyOnceWith(-1)

  const question = openWindow(2400)
  const arrived = new Promise(done => addEventListener('step', done, { once: true }))
  history.back()
  await arrived
  // nothing is made up for, as it would be for somebody who goes back
  expect(go).toHaveBeenCalledOnce()
  // The late arrival was prevented and the question got a new step of its own.
  expect([question.isConnected, step()]).toEqual([true, true])
  go.mockRestore()
  question.remove()
  await becomes(() => [step()], [undefined])
})

test('whoever calls somebody from a window and comes back finds no empty step behind it', async () => {
  const step = () => (history.state as { forWindow?: boolean }).forWindow
  const window = openWindow(2400)
  await becomes(() => [step()], [true])
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  dispatchEvent(new Event('beforeunload'))
  window.remove()
  // the page learns of it in a turn of its own
  await Promise.resolve()
  // The first timer finds the page leaving and does nothing. The one of ten seconds then takes the
  // page to have stayed, and the step is given back after all.
  vi.runAllTimers()
  vi.useRealTimers()
  await becomes(() => [step()], [undefined])
})

test('a page loaded anew that has lost the step behind its window does not leave the program', async () => {
  const window = openWindow(2400)
  const step = () => (history.state as { forWindow?: boolean }).forWindow
  // The state is set before the observer runs, so the window finds a step marked as its own and
  // adds none.
  history.replaceState({ ...history.state, back: null, forWindow: true }, '')
  const before = place()
  const go = vi.spyOn(history, 'go')
  vi.stubGlobal('navigation', { canGoBack: false })
  window.remove()
  await becomes(() => [step(), place()], [undefined, before])
  // Going back would leave the program here, so the mark is only taken off in place.
  expect(go).not.toHaveBeenCalled()
})
