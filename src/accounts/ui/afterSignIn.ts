import { currentRoute, goInstead } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import { UsersApi } from '../data/usersApi.ts'

/** Back to the page that asked for the sign-in, else to where the farmer starts his day. */
export async function afterSignIn(): Promise<void> {
  void UsersApi.updateLastLogin.call().then(isLost => isLost && feedback('accounts.signIn.addressLost', -1))
  const { back } = currentRoute().query
  // going back is not to end on the form that was just filled in
  await goInstead(typeof back === 'string' && /^\/(?!\/)/.test(back) ? back : '/')
}
