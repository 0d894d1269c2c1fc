import { watch } from 'vue'
import { connected } from '../../platform/browser.ts'

/** The build this page was opened with; the worker asks before it drops former files. */
const build = document.querySelector<HTMLMetaElement>('meta[name="orvana-build"]')?.content

const savesData = () => (navigator as { connection?: { saveData?: boolean } }).connection?.saveData === true

let learning: Promise<unknown> | undefined
function store(worker: ServiceWorker | null): void {
  worker?.postMessage(savesData() ? 'tidy' : 'the page is idle')
  // what forms ask is worth as much there as the forms themselves
  if (!savesData())
    learning ??= import('../../platform/memory/browser/learning.ts').then(
      ({ startLearning }) => startLearning(),
      () => (learning = undefined),
    )
}

/** Once the page is idle, every screen is fetched, so that all of them open in the field. */
export function openOffline(): void {
  // who reads the page of another, with a widget in it, does not need the whole program
  if (!build || window !== window.top || !('serviceWorker' in navigator)) return
  navigator.serviceWorker.addEventListener('message', ({ data, ports }) => {
    if (data === 'which build?') ports[0]?.postMessage(build)
  })
  // for whoever is signed in the program may begin only once the page is there
  if (document.readyState === 'complete') void register()
  else addEventListener('load', register)
}

async function register(): Promise<void> {
  await navigator.serviceWorker.register('/worker.js')
  const { active } = await navigator.serviceWorker.ready
  const idle = window.requestIdleCallback ?? ((work: () => void) => setTimeout(work, 5000))
  // somebody may leave the signal before all is here, and comes back
  idle(() => watch(connected, is => is && store(active), { immediate: true }))
}
