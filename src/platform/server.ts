// What the server side of an area uses of the platform, beside `data.ts`.
export {
  accountOfLink,
  cameThrough,
  changeLogin,
  createAccount,
  endAccount,
  endEntered,
  endLogin,
  hasLogin,
  hasLostAddress,
  makeToken,
  onSignUp,
  provePassword,
  runSignUp,
  sendPasswordLink,
  setPasswordMail,
  setSignUpProfile,
  signInAs,
  userOfToken,
} from './accounts/server/logins.ts'
export { hashPassword } from './accounts/server/passwords.ts'
export { callersFarm, callersPlace, countTry, dailyShare, rateLimit, Throttle } from './accounts/server/throttle.ts'
export { settled, transact } from './documents/server/engine.ts'
export { tryOut } from './documents/server/tryOut.ts'
export { clockAhead, clockIsRight, clocksAhead } from './devices/server/clock.ts'
export { door, isMissing, momentOf, numberOf, readDelivery, type Told } from './devices/server/door.ts'
export { LONGEST_MESSAGE } from './devices/server/messages.ts'
export { mayAddDevice } from './devices/server/newDevices.ts'
export { setGeoIntersects } from './documents/selector.ts'
export { seal, unseal } from './documents/server/secrets.ts'
export { fileData, storeFile } from './files/server/files.ts'
export { type CsvRow, readCsv } from './files/csv.ts'
export { fileRows } from './files/server/fileRows.ts'
export { fileText } from './files/server/fileText.ts'
export { openServer, type Page } from './http/server/http.ts'
export { pagesMayLoad } from './http/server/policy.ts'
export { countLarge, route } from './http/server/routes.ts'
export { rowsApart, workApart } from './jobs/server/apart.ts'
export {
  atStart,
  convertFirst,
  type Job,
  job,
  type Running,
  schedule,
  startJobs,
  stopJobs,
} from './jobs/server/jobs.ts'
export type { Rows } from './jobs/server/rows.ts'
export { answer, publish } from './link/server/bodies.ts'
export { answersWithKey, asUser } from './link/server/context.ts'
export { mustHaveRoom } from './link/server/growth.ts'
export { startReader } from './link/server/reader.ts'
export { answerApart } from './link/server/readerThread.ts'
export { renewPublication } from './link/server/session.ts'
export { inPortions, inTurns, Places, readInTurns, removeInTurns, turn, whenFree } from './link/server/turns.ts'
export { type Mail, sendMail, textAsMarkup } from './mail/server/mail.ts'
export { plainName, withoutAddresses } from './mail/server/names.ts'
export { remind } from './mail/server/reminders.ts'
export { type Gateway, onTextGivenUp, sendText, textMessages } from './messages/server/messages.ts'
export {
  fillSampleFarm,
  rememberPerson,
  rememberSignIn,
  sample,
  samplePerson,
  sampleSignIn,
} from './sample/server/sample.ts'
export { registerDate, registerFile, registerReader, renewRegister } from './services/server/registerFiles.ts'
export { download } from './services/server/download.ts'
export { faultOf } from './services/server/faults.ts'
export { getsSamples, service, type Service } from './services/server/services.ts'
export { shareOfService } from './services/server/shares.ts'
export { settings } from './settings/server/settings.ts'
export { type Moment, type Readings, readings } from './series/server/readings.ts'
export { type Point, type Series, series, writeSeries } from './series/server/series.ts'
export { closeData, openPlatform, openToRead } from './start/server/start.ts'
