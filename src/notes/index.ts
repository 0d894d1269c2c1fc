/*
 * Registers the notes area with the platform: one `area()` call holds the dialogs, components,
 * stores, routes, map action and menu entries. Pages, components and stores are given as functions
 * that import them, so a module is loaded when its function is first called and not with this one.
 * The board has three routes, for looking, adding and editing, which share one page and one set of
 * stores. The action on the map leads into the second of them and hands over the field in the
 * query.
 */
import { type Area, area, type DialogsOf, go, type StoresOf } from '../platform/browser.ts'

/**
 * `satisfies` checks the shape but keeps the exact keys, from which the types below are derived. A
 * plain annotation would widen them.
 */
const dialogs = {
  NoteDialogGlobal: () => import('./ui/NoteDialogGlobal.vue'),
  NoteTargetDialog: () => import('./ui/NoteTargetDialog.vue'),
} satisfies Area['dialogs']

const stores = {
  noteListsStore: () => import('./store/noteListsStore.ts'),
  notesStore: () => import('./store/notesStore.ts'),
  labelsStore: () => import('./store/labelsStore.ts'),
  eventsStore: () => import('./store/eventsStore.ts'),
  commentsStore: () => import('./store/commentsStore.ts'),
} satisfies Area['stores']

/**
 * Merged into the interfaces of the `vue` module, so a dialog or store added above is typed
 * without a second entry here.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

const noteStores = ['noteListsStore', 'notesStore', 'labelsStore', 'commentsStore']

export default area({
  name: 'notes',
  dialogs,
  components: {
    CalendarFilters: () => import('./ui/calendar/CalendarFilters.vue'),
    CalendarSelectedFilters: () => import('./ui/calendar/CalendarSelectedFilters.vue'),
    NoteCard: () => import('./ui/board/NoteCard.vue'),
    EventsList: () => import('./ui/reminders/EventsList.vue'),
    EventForm: () => import('./ui/reminders/EventForm.vue'),
    VOrvEventDialog: () => import('./ui/reminders/VOrvEventDialog.vue'),
  },
  stores,
  keeps: () => import('./store/kept.ts'),
  routes: [
    {
      name: 'calendar',
      path: '/kalendar',
      title: 'Kalendář',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'calendar.view',
      page: () => import('./ui/calendar/CalendarPage.vue'),
      stores: ['activitiesStore', 'filterSetsStore'],
    },
    {
      name: 'notes',
      path: '/poznamky',
      title: 'Poznámky',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'notes.view',
      page: () => import('./ui/board/NoteBoard.vue'),
      stores: noteStores,
    },
    {
      name: 'note.new',
      path: '/poznamky/nova',
      title: 'Poznámky',
      parent: 'notes',
      layout: 'Darker_background_layout',
      may: 'notes.view',
      page: () => import('./ui/board/NoteBoard.vue'),
      stores: noteStores,
    },
    {
      name: 'note.edit',
      path: '/poznamky/uprava/:id?',
      title: 'Poznámky',
      parent: 'notes',
      layout: 'Darker_background_layout',
      may: 'notes.view',
      // The id in the path is optional, so the board also opens here without one.
      page: () => import('./ui/board/NoteBoard.vue'),
      stores: noteStores,
    },
  ],
  map: {
    fieldActions: [
      {
        name: 'note',
        label: 'map.field.newNote',
        icon: 'sticky_note_2',
        may: 'notes.view',
        order: 40,
        // a field has one note of its own, which opens whether or not it was there before
        run: fieldId => go('note.new', {}, { land_area_id: fieldId }),
      },
    ],
  },
  menu: [
    { route: 'calendar', label: 'menu.calendar', icon: 'event', may: 'calendar.view', order: 90 },
    { route: 'notes', label: 'menu.notes', icon: 'sticky_note_2', may: 'notes.view', order: 100, routes: ['note'] },
  ],
})
