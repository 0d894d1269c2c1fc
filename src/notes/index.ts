import { type Area, area, type DialogsOf } from '../platform/browser.ts'

const dialogs = {
  NoteDialogGlobal: () => import('./ui/NoteDialogGlobal.vue'),
} satisfies Area['dialogs']

declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
}

export default area({
  name: 'notes',
  dialogs,
  routes: [
    {
      name: 'calendar',
      path: '/kalendar',
      title: 'Kalendář',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'calendar.view',
    },
    {
      name: 'notes',
      path: '/poznamky',
      title: 'Poznámky',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'notes.view',
    },
    {
      name: 'note.new',
      path: '/poznamky/nova',
      title: 'Poznámky',
      parent: 'notes',
      layout: 'Darker_background_layout',
      may: 'notes.view',
    },
    {
      name: 'note.edit',
      path: '/poznamky/uprava/:id?',
      title: 'Poznámky',
      parent: 'notes',
      layout: 'Darker_background_layout',
      may: 'notes.view',
    },
  ],
  menu: [
    { route: 'calendar', label: 'menu.calendar', icon: 'event', may: 'calendar.view', order: 90 },
    { route: 'notes', label: 'menu.notes', icon: 'sticky_note_2', may: 'notes.view', order: 100, routes: ['note'] },
  ],
})
