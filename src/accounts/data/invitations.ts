import { as, method, Patterns, record, text } from '../../platform/data.ts'

const email = () => text().max(254).pattern(Patterns.emailWithTLD)

/** Recommends the program to somebody, who sees nothing of the sender's farm. */
export const InvitationSchema = record({
  senderName: text().max(100).label('packages.ui-lib.components.Badges_complex_panel.labels.yourName'),
  /** Older clients send it; who the mail is from is known from the sign-in. */
  senderEmail: text().max(254).optional(),
  toEmail: email().label('packages.ui-lib.components.Badges_complex_panel.labels.email'),
})

export const sendInvite = method('Orv_UserMailer_sendInvite', {
  args: [InvitationSchema],
  may: 'signedIn',
  on: 'server',
  /** False where the server has no way to send mails. */
  gives: as<boolean>(),
})

/** A farm that has an account for somebody. Anybody calls his farm as he likes, so the founder's address says whose it is. */
export interface NamingFarm {
  /** Missing where the name is an advertisement. */
  name?: string | undefined
  founder: string
  /** He may have signed up with any address, also with one that looks like another's. */
  isUnproved?: boolean | undefined
}

/** What a mailed link sets a password for; nothing once it has been used, or is too old. */
export const readPasswordLink = method('Orvana_User_ReadPasswordLink', {
  args: [text().max(200)],
  may: 'everyone',
  on: 'server',
  gives: as<
    | {
        email: string
        /** Missing where he has proved his address there, or leads the farm himself. */
        farm?: NamingFarm | undefined
        isNamedElsewhere: boolean
        /** Somebody has founded a farm with this address, perhaps he himself, and proved nothing. */
        isFoundedElsewhere: boolean
        /** He signs in elsewhere with this address by now. */
        signsInTo?: 'ownFarm' | 'otherFarm' | undefined
      }
    | undefined
  >(),
})
