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
