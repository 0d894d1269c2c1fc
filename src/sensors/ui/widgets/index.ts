import { whenNeeded } from '../../../platform/browser.ts'

/** The widgets of the board, by the names that layouts keep. */
export const widgets = {
  SensorStatusWidget: whenNeeded(() => import('./SensorStatusWidget.vue')),
  SensorSuggestionWidget: whenNeeded(() => import('./SensorSuggestionWidget.vue')),
  SensorHistoryWidget: whenNeeded(() => import('./SensorHistoryWidget.vue')),
  SensorLastRecordWidget: whenNeeded(() => import('./SensorLastRecordWidget.vue')),
  SensorGraphWidget: whenNeeded(() => import('./SensorGraphWidget.vue')),
  SensorTableWidget: whenNeeded(() => import('./SensorTableWidget.vue')),
  SensorPredictionWidget: whenNeeded(() => import('./SensorPredictionWidget.vue')),
}
export type WidgetKind = keyof typeof widgets
