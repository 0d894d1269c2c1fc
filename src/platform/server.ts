// What the server side of an area uses of the platform, beside `data.ts`.
export {
  createAccount,
  onSignUp,
  sendPasswordLink,
  setPassword,
  setPasswordMail,
  setSignUpProfile,
  signInAs,
  userOfToken,
} from './accounts/server/logins.ts'
export { hashPassword } from './accounts/server/passwords.ts'
export { settled, transact } from './documents/server/engine.ts'
export { seal, unseal } from './documents/server/secrets.ts'
export { answer, publish } from './link/server/bodies.ts'
export { asUser } from './link/server/context.ts'
export { rememberSignIn, sample } from './sample/server/sample.ts'
export { settings } from './settings/server/settings.ts'
