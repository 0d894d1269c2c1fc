import SensorGraphWidget from './SensorGraphWidget.vue'
import SensorHistoryWidget from './SensorHistoryWidget.vue'
import SensorLastRecordWidget from './SensorLastRecordWidget.vue'
import SensorPredictionWidget from './SensorPredictionWidget.vue'
import SensorStatusWidget from './SensorStatusWidget.vue'
import SensorSuggestionWidget from './SensorSuggestionWidget.vue'
import SensorTableWidget from './SensorTableWidget.vue'

/** The widgets of the board, by the names that layouts keep. They come with it: paper doesn't wait for what is fetched. */
export const widgets = {
  SensorStatusWidget,
  SensorSuggestionWidget,
  SensorHistoryWidget,
  SensorLastRecordWidget,
  SensorGraphWidget,
  SensorTableWidget,
  SensorPredictionWidget,
}
export type WidgetKind = keyof typeof widgets
