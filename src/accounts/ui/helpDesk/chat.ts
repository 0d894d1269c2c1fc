import { publicSettings } from '../../../platform/data.ts'
import { effectScope, watch } from 'vue'
import { currentRoute, onRoute, session, signingIn, user } from '../../../platform/browser.ts'
import { userEmailByUser } from '../../data/userNames.ts'
import type { User } from '../../data/users.ts'

type Command = (name: string, ...values: unknown[]) => void
type Queue = Command & { q: unknown[][]; c: (given: unknown[]) => void }

declare global {
  interface Window {
    /** The messenger's door; it takes commands from the first moment and carries them out once it has loaded. */
    Intercom?: Command
    intercomSettings?: object
  }
}

export const messenger: Command = (...given) => window.Intercom?.(...given)

function openQueue(): void {
  const queue = ((...given: unknown[]) => queue.c(given)) as Queue
  queue.q = []
  queue.c = given => void queue.q.push(given)
  window.Intercom = queue
}

function loadMessenger(workspace: string): void {
  const script = document.createElement('script')
  script.async = true
  script.src = `https://widget.intercom.io/widget/${encodeURIComponent(workspace)}`
  document.head.append(script)
}

/** Fields that the user's document lacks are left out. */
function settingsFor(me: User | undefined) {
  const given = {
    app_id: publicSettings.helpDesk.chatId,
    name: me?.profile?.name,
    email: userEmailByUser(me) || undefined,
    user_id: me?._id,
    // the messenger counts in seconds
    created_at: me?.createdAt && Math.floor(me.createdAt.getTime() / 1000),
  }
  return Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined))
}

let intercomStarted = false

/** The help-desk chat: it knows who is there, follows him from page to page and says how many messages wait. */
export const IntercomApi = {
  startAutorun(): void {
    const { chatId } = publicSettings.helpDesk
    if (intercomStarted || !chatId) return
    intercomStarted = true
    openQueue()
    messenger('onUnreadCountChange', (count: number) => session.set('intercomUnreadCount', count))

    // neither a user nor a visitor, so the first one always counts as new
    const NOBODY_YET = 'nobody yet'
    let last: string | undefined = NOBODY_YET
    const follow = ([waits, id, route]: readonly [boolean, string | undefined, unknown]) => {
      // the widget stands on other people's pages
      if (waits || !route || route === 'widget' || id === last) return
      if (last === NOBODY_YET) loadMessenger(chatId)
      last = id
      if (!id) messenger('shutdown')
      window.intercomSettings = settingsFor(user() as User | undefined)
      messenger('boot', window.intercomSettings)
    }
    // it outlives the header that may have started it
    effectScope(true).run(() =>
      watch(() => [signingIn(), user()?._id, currentRoute().name] as const, follow, { immediate: true }),
    )
    onRoute(() => messenger('update'))
  },

  start: (): void => IntercomApi.startAutorun(),
  startTour: (id: number): void => messenger('startTour', id),
  tours: { welcomeTour: (): void => IntercomApi.startTour(publicSettings.helpDesk.welcomeTour) },
}
