/** The build this page was opened with; the worker asks before it drops former files. */
const build = document.querySelector<HTMLMetaElement>('meta[name="orvana-build"]')?.content

const savesData = () => (navigator as { connection?: { saveData?: boolean } }).connection?.saveData === true

/** Once the page is idle, every screen is fetched, so that all of them open in the field. */
export function openOffline(): void {
  // who reads the page of another, with a widget in it, does not need the whole program
  if (!build || window !== window.top || !('serviceWorker' in navigator)) return
  navigator.serviceWorker.addEventListener('message', ({ data, ports }) => {
    if (data === 'which build?') ports[0]?.postMessage(build)
  })
  addEventListener('load', () => {
    void navigator.serviceWorker.register('/worker.js').then(async () => {
      const { active } = await navigator.serviceWorker.ready
      const idle = window.requestIdleCallback ?? ((work: () => void) => setTimeout(work, 5000))
      idle(() => {
        active?.postMessage(savesData() ? 'tidy' : 'the page is idle')
        // what forms ask is worth as much there as the forms themselves
        if (!savesData())
          void import('../../platform/memory/browser/learning.ts').then(
            ({ startLearning }) => startLearning(),
            () => undefined,
          )
      })
    })
  })
}
