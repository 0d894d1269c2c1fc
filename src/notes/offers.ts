// What other areas may use of notes and reminders.
export { default as EventsList } from './ui/reminders/EventsList.vue'
