import { area } from '../platform/browser.ts'

export default area({
  name: 'notes',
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
