import { Users } from '../../accounts/data/users.ts'
import { userEmailByUser } from '../../accounts/data/userNames.ts'
import { afterCommit, publicSettings } from '../../platform/data.ts'
import { answer, publish, rateLimit, renewPublication, sendMail } from '../../platform/server.ts'
import {
  PredictionsAggregated,
  PredictionsAggregatedApi,
  PredictionsData,
  PredictionsDataApi,
  PredictionsSuggestions,
} from '../data/predictions.ts'
import { Sensors } from '../data/sensors.ts'
import { Widget } from '../data/widget.ts'
import { readable } from './access.ts'
import { published } from './published.ts'

const modelsAt = (addresses: readonly string[]) => PredictionsData.find({ address: { $in: readable(addresses) } })

publish(PredictionsDataApi.PUB.ALL, addresses => modelsAt(addresses), 'as asked')
answer(PredictionsDataApi.getAllData, ({ addrs }) => modelsAt(addrs ?? []).fetch())

publish(
  PredictionsAggregatedApi.PUB.SELECTED,
  wanted => {
    const asked = Object.keys(wanted)
    const seen = new Set([...readable(asked), ...published(asked, { show_predictions: true })])
    const each = asked
      .filter(address => seen.has(address))
      .map(address => ({ address, disease: { $in: wanted[address] } }))
    return PredictionsAggregated.find(each.length ? { $or: each } : { _id: { $in: [] } }, { sort: { date: 1 } })
  },
  'as asked',
)

/** Who may see them hangs on the sensor's owners and on what they publish. */
function renew(): void {
  for (const publication of [PredictionsDataApi.PUB.ALL, PredictionsAggregatedApi.PUB.SELECTED])
    renewPublication(publication)
}
Widget.after.update.push(renew)
Sensors.after.update.push(renew)
Sensors.after.remove.push(renew)

const mayAsk = rateLimit(10)
/** Whoever asks for a model is answered by mail, so support learns his address from his account. */
PredictionsSuggestions.after.insert.push(({ user_id, suggestion }) => {
  mayAsk()
  const user = Users.findOne(user_id ?? '')
  if (!user) return
  const email = userEmailByUser(user)
  const who = `${user.profile?.name || user._id} (e-mail: ${email})`
  afterCommit(() =>
    sendMail({
      to: publicSettings.supportEmail,
      replyTo: email,
      subject: 'Požadavek na predikci výskytu škůdce',
      text: `Uživatel ${who} by chtěl přidat model predikce výskytu škůdce: ${suggestion}.`,
    }),
  )
})
