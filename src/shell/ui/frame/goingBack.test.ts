// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, ref } from 'vue'
import { createRouter, createWebHistory } from 'vue-router'
import { useGoingBack } from './goingBack.ts'

test('going back closes the dialog on top, and the next time leaves the page', async () => {
  const Page = defineComponent(() => () => null)
  const routes = ['/stroje', '/stroje/zetor'].map(path => ({ path, component: Page }))
  const router = createRouter({ history: createWebHistory(), routes })
  // as the kit's windows do, which are asked first
  router.beforeEach(() => new Promise(done => setTimeout(() => done(true))))
  await router.replace('/stroje')
  await router.push('/stroje/zetor')

  const isOpen = ref(true)
  addEventListener('keydown', ({ key }) => key === 'Escape' && (isOpen.value = false))
  const Root = defineComponent(() => {
    useGoingBack(() => isOpen.value)
    return () => null
  })
  mount(Root, { global: { plugins: [router] } })
  const back = async () => {
    const answered = new Promise<void>(done => {
      const stop = router.afterEach(() => {
        stop()
        done()
      })
    })
    router.back()
    await answered
    // a refused way back is gone forward again
    await new Promise(done => setTimeout(done, 50))
    return location.pathname
  }
  expect([await back(), isOpen.value]).toEqual(['/stroje/zetor', false])
  expect(await back()).toBe('/stroje')
})
