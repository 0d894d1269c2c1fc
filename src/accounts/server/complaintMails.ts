/*
 * Words the Czech mail for one step of a complaint, and either sends it or hands it back as a
 * preview. The email type picks the wording, and both ways take the same subject and text, so a
 * preview reads like the mail itself. The salesman's copy belongs to sending alone.
 */
import { HtmlMailer } from './mailer.ts'

export interface ComplaintMail {
  /** Gives the mail back in place of sending it. */
  preview?: boolean
  emailType: string
  email: string
  complaint_id: string
  items?: readonly { code?: string | undefined }[] | undefined
  messageToCustomer?: string | undefined
  salesmanEmail?: string
  expectedDeliveryDate?: Date | undefined
  carrier?: string | undefined
  pickUpInfo?: string | undefined
}

/**
 * Lines after the first begin with four spaces, and an empty text leaves a blank line between
 * paragraphs.
 */
const lines = (...texts: string[]) => texts.join('\n    ')

/** "do 5.3.2021", or nothing where no day was promised. */
function until(day: Date | undefined): string {
  // It begins with a comma because it is appended to a sentence. getMonth counts from zero, so
  // March gives 2 and is written as 3.
  return day ? `, pravděpodobně do ${day.getDate()}.${day.getMonth() + 1}.${day.getFullYear()}` : ''
}

function body(mail: ComplaintMail): string {
  const { messageToCustomer = '', salesmanEmail = '', expectedDeliveryDate, carrier = '', pickUpInfo = '' } = mail
  // A device without a code keeps its place as an empty text: codes "a", none and "b" give "a, ,
  // b".
  const devices = (mail.items ?? []).map(({ code = '' }) => code).join(', ')
  const mended = `právě jsme vyřešili reklamaci zařízení ${devices}.`
  const message = ['', 'Informace k reklamaci: ', `"${messageToCustomer}"`]
  const delivery = until(expectedDeliveryDate)
  switch (mail.emailType) {
    case 'receivedComplaint':
      return lines(
        'Dobrý den, ',
        `právě jsme přijali do reklamace zařízení ${devices}.`,
        '',
        'Budeme Vás informovat jakmile bude problém odstraněn.',
      )
    case 'salesman':
      return lines('Dobrý den, ', mended, '', `Doručí vám je obchodník ${salesmanEmail}${delivery}.`, ...message)
    case 'shipping':
      return lines('Dobrý den,', mended, '', `Doručí vám je ${carrier}${delivery}.`, ...message)
    case 'pickUp':
      return lines('Dobrý den, ', mended, '', pickUpInfo, ...message)
    default:
      // A type not listed gives an empty text, not an error.
      return ''
  }
}

/** Writes to a customer about his complaint. */
export const ComplaintPostman = {
  async email(mail: ComplaintMail): Promise<{ emailBody: string; subject: string } | undefined> {
    const name = 'Orvana - Reklamace'
    const subject = `Reklamace ${mail.complaint_id}`
    const message = body(mail)
    if (mail.preview) {
      const values = { toName: name, toEmail: mail.email, subject, message }
      return { emailBody: HtmlMailer.generateTemplate('productMoveInfoTemplate', values), subject }
    }
    // An empty bcc means that no copy is sent.
    await HtmlMailer.sendProductMoveInfo({ name, email: mail.email, subject, message, bcc: mail.salesmanEmail ?? '' })
    return undefined
  },
}
