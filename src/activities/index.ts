/*
 * Registers the activities area: its routes with the rights they need, dialogs, stores, changes,
 * menu and an action on the map. Pages, dialogs and stores are functions around a dynamic import,
 * so each module loads when it is first called for. Routes, stores and rights are tied together by
 * plain strings. `start` watches the user id and calls `begin` once there is one.
 */
import { watch } from 'vue'
import { type Area, area, type DialogsOf, go, type StoresOf, subscribeByName, userId } from '../platform/browser.ts'
import { loadTypeNames } from './data/typeNames.ts'
import { components } from './ui/registered.ts'

/**
 * `satisfies` checks the entries against what an area accepts but keeps their exact keys. The
 * module declaration below derives its types from these, so a dialog added here is known there at
 * once.
 */
const dialogs = {
  ActivityDraftDialog: () => import('./ui/form/ActivityDraftDialog.vue'),
  FinishedWorkDialog: () => import('./ui/finish/FinishedWorkDialog.vue'),
  ProposedActivityDialog: () => import('./ui/proposals/ProposedActivityDialog.vue'),
} satisfies Area['dialogs']

const stores = {
  activitiesStore: () => import('./store/activitiesStore.ts'),
  tableStore: () => import('./store/tableStore.ts'),
  toolbarStore: () => import('./store/toolbarStore.ts'),
} satisfies Area['stores']

declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

/**
 * Imported in here, so the module isn't asked for before a user is known. A failed import and a
 * failed question reject the same promise, which `begin` catches.
 */
const askAboutLeft = async () => (await import('./store/sownCrops.ts')).askAboutLeft()
/**
 * Runs again for each new user id, so what is started here must bear repeating. Neither promise is
 * awaited, and each has its own catch: one may fail without stopping the other.
 */
function begin(): void {
  nameTypes()
  askAboutLeft().catch(console.error)
}

/** Every page may name a kind of work: what the farm calls them sets out with its other words. */
function nameTypes(): void {
  subscribeByName('Orvana_UserActivities_All', [])
  loadTypeNames().catch((failure: unknown) => console.error('Names of types of work:', failure))
}

/**
 * Spread into four routes, new and edit for activities and for animals, so a change here reaches
 * them all.
 */
const form = { page: () => import('./ui/page/Activity_detail_page.vue'), stores: ['activitiesStore'] }

export default area({
  name: 'activities',
  dialogs,
  routes: [
    {
      name: 'activities',
      path: '/aktivity/',
      title: 'Aktivity',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'activities.view',
      page: () => import('./ui/list/Activities_list_page.vue'),
      stores: ['activitiesStore', 'filterSetsStore', 'tableStore', 'toolbarStore'],
    },
    {
      name: 'activities.proposed',
      path: '/aktivity/ulozena-aktivita/:paid?',
      title: 'Navrhovaná aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
      may: 'activities.view',
      page: () => import('./ui/proposals/Proposed_activity_detail_page.vue'),
      stores: ['activitiesStore'],
    },
    {
      name: 'fields.select',
      path: '/aktivity/vyber/pudni-blok/:activity_type/:land_areas_ids?',
      title: 'Výběr polí',
      parent: 'activities',
      layout: 'layout',
      may: 'activities.view',
      // the form itself asks for the fields
      redirect: 'activities.new',
    },
    {
      name: 'activities.new',
      path: '/aktivity/nova/:activity_type?/:land_areas_ids?/:machine_id?/:from_date?/:to_date?',
      title: 'Nová aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
      may: 'activities.view',
      ...form,
    },
    {
      name: 'activities.edit',
      path: '/aktivity/uprava/:id?',
      title: 'Aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
      may: 'activities.view',
      ...form,
    },
    {
      name: 'animals',
      path: '/zvirata/',
      title: 'Zvířata',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'animals.view',
      page: () => import('./ui/animals/Animals_page.vue'),
      stores: ['activitiesStore'],
    },
    {
      name: 'animals.new',
      path: '/zvirata/nova/:activity_type?/:land_areas_ids?/',
      title: 'Zvířata',
      parent: 'activities',
      layout: 'Darker_background_layout',
      // who writes down animals may see no other work
      may: ['animals.view', 'activities.view'],
      ...form,
    },
    {
      name: 'animals.edit',
      path: '/zvirata/:id?',
      title: 'Zvířata',
      parent: 'animals',
      layout: 'Darker_background_layout',
      may: 'animals.view',
      ...form,
    },
  ],
  components,
  changes: {
    Kelmora_Activities_SubmitActivity: {
      label: 'activities.form.change',
      words: () => import('./ui/list/WorkInWords.vue'),
      open: () => import('./ui/openDraft.ts'),
      sent: () => import('./ui/form/sownEarlier.ts'),
      givenUp: () => import('./ui/form/givenUp.ts'),
    },
    Kelmora_Activities_RemoveActivity: {
      label: 'activities.list.delete',
      // Removing, archiving, changing the type and confirming all share this component, so a
      // change to it must suit the four of them.
      words: () => import('./ui/list/WorksInWords.vue'),
      anyway: 'activities.list.deleteAnyway',
    },
    Kelmora_Activities_ArchiveActivity: {
      label: 'common.buttons.archive',
      words: () => import('./ui/list/WorksInWords.vue'),
      anyway: 'activities.list.archiveAnyway',
    },
    Kelmora_Activities_ChangeActivityType: {
      label: 'activities.proposal.type',
      words: () => import('./ui/list/WorksInWords.vue'),
      now: () => import('./ui/types/typeInWords.ts'),
    },
    Kelmora_Activities_ChangeUserConfirmation: {
      label: 'activities.list.confirmation',
      words: () => import('./ui/list/WorksInWords.vue'),
      anyway: 'activities.list.confirmAnyway',
    },
  },
  keeps: () => import('./store/kept.ts'),
  // `immediate` matters when the user is already signed in: without it `begin` would wait for the
  // id to change. An empty id is skipped, so signing out starts nothing, and going from one user
  // to none to another calls `begin` twice.
  start: () => void watch(userId, id => void (id && begin()), { immediate: true }),
  stores,
  menu: [
    {
      route: 'activities',
      label: 'menu.activities',
      icon: 'icon-aktivity',
      may: 'activities.view',
      order: 40,
      routes: ['activities'],
    },
    {
      route: 'animals',
      label: 'menu.animals',
      icon: 'pets',
      may: 'animals.view',
      order: 75,
      routes: ['animals'],
      notIn: ['city'],
    },
  ],
  map: {
    fieldActions: [
      {
        name: 'newActivity',
        label: 'map.field.newActivity',
        icon: 'add',
        may: ['activities.edit', 'activities.owner.edit'],
        order: 10,
        // The type comes before the fields in the path of that route, so its place has to be
        // filled for the field's id to land in the second one.
        run: fieldId => go('activities.new', { activity_type: '_', land_areas_ids: fieldId }),
      },
    ],
  },
})
