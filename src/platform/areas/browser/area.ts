import type { AllowedComponentProps, App, Component, VNodeProps } from 'vue'
import type { Module } from 'vuex'
import type { Document } from '../../documents/types.ts'
import type { Permission } from '../../rights/permissions.ts'

type Lazy<T> = () => Promise<{ default: T }>

export interface AreaRoute {
  /** Unique; links, menus, rights and saved home pages refer to it. */
  name: string
  path: string
  title?: string
  /** The route one step above. */
  parent?: string
  layout: string
  /** Takes the layout's place while the address asks for a print. */
  printLayout?: string
  /** A route without a page is not built yet: it says so, and no menu leads there. */
  page?: Lazy<Component>
  /** An older address that leads to another route. */
  redirect?: string
  /** Who may open it; of several permissions one suffices. */
  may: 'everyone' | 'signedIn' | Permission | readonly Permission[]
  /** Store modules that the page names. */
  stores?: readonly string[]
}

export interface MenuEntry {
  route: string
  /** Key of the text. */
  label: string
  icon: string
  /** Of several permissions one suffices. */
  may?: Permission | readonly Permission[]
  /** Lower ones come first. */
  order: number
  /** Key of the text that several entries fold out under. */
  group?: string
  /** Other routes of the entry, by the beginning of their names. */
  routes?: readonly string[]
  /** Editions that don't show it. */
  notIn?: readonly string[]
  /** Another text for an edition, by its name. */
  labelIn?: Readonly<Record<string, string>>
  /** Only for companies that have connected their fuel stations. */
  forFuelStations?: boolean
}

/** Is given the open map: `OpenMap` of the map's offers. */
type WithMap<Answer> = Lazy<(map: never) => Answer>

/** Something of an area's that shows on the map screen, where any part can open it by its name. */
interface MapPart {
  name: string
  component: Lazy<Component>
  /** What the component is given, anew whenever something of it changes. */
  props?: WithMap<object>
}

/** How the map offers it. */
interface MapButton {
  /** Key of the text. */
  label: string
  icon: string
  /** Of several permissions one suffices. */
  may?: Permission | readonly Permission[]
  /** Lower ones come first. */
  order: number
}

/** What an area brings to the map screen. */
export interface MapSlots {
  /** Tools with a panel beside the map. The button stands in the map's menu, or in the panel that `within` names. */
  panels?: readonly (MapPart & MapButton & { within?: string })[]
  /** Lie below the map, one at a time. */
  bottomPanels?: readonly MapPart[]
  /** Float over the map; a button in its corner opens them. */
  windows?: readonly (MapPart & MapButton & { noButton?: boolean })[]
  /** Shown as they are, as dialogs and notices with a frame of their own. */
  bareWindows?: readonly MapPart[]
  layers?: readonly {
    name: string
    label: string
    /** Of several permissions one suffices. */
    may?: Permission | readonly Permission[]
    order: number
    /**
     * What somebody sees who has never switched it: his choice then follows him to every device. Without it, the switch
     * stands among the pictures of the land and is off at each visit.
     */
    atFirst?: boolean
    /** Runs at each change, and when the map opens with the layer on. */
    show?: Lazy<(map: never, on: boolean, name: string) => unknown>
  }[]
  /** What can be done with a field that was clicked. */
  fieldActions?: readonly (MapButton & { name: string; run: (fieldId: string, map: never) => unknown })[]
  /** Finds other things than fields by the same text. */
  searches?: readonly {
    name: string
    /** Key of the text above what was found. */
    label: string
    order: number
    find: Lazy<(map: never, text: string) => Promise<readonly MapFinding[]>>
  }[]
  /** Runs each time the map opens; what it puts there goes in `map.screen.onLeave`. */
  start?: WithMap<unknown>
}

export interface MapFinding {
  name: string
  /** What kind of thing it is, or where. */
  note?: string | undefined
  hectares?: number | undefined
  open: () => unknown
}

export type Question = readonly [name: string, ...args: unknown[]]

/** What an area's forms ask the server: asked ahead and kept on the device, it serves where there is no signal. */
export interface Kept {
  /** A publication that is kept counts as ready whatever it is asked for. */
  subscriptions(): readonly Question[]
  /** Of methods that do nothing but read. */
  answers(): readonly Question[]
  /**
   * By the method: finds what it is asked for in the kept answer that `in` names, or throws why it can't be told. Of several
   * it is given a list, in which only the first is always there.
   */
  finders?: Readonly<Record<string, { in: string | readonly string[]; find(known: never, ...asked: never[]): unknown }>>
  /** By the method that stores something: what its result makes of the kept answer that `in` names. */
  stored?: Readonly<Record<string, { in: string; take(known: never, result: never): unknown }>>
  /** By the method that deletes the records which it is given by their ids, or brings them back: true if it deletes them. */
  deletes?: Readonly<Record<string, (asked: never) => boolean>>
  /**
   * By a name that `stored` has a place for, or by that of their collection: what screens show of it just now, colleagues'
   * changes too; reactive.
   */
  shown?: Readonly<Record<string, () => readonly Readonly<Document>[]>>
}

/** What an area says of itself when the page starts. Everything heavy stands behind an import of its own. */
export interface Area {
  name: string
  routes?: readonly AreaRoute[]
  menu?: readonly MenuEntry[]
  /** Shows for routes whose page is still to come. */
  unbuiltPage?: Lazy<Component>
  /** Shows for addresses that nobody knows. */
  notFoundPage?: Lazy<Component>
  /** Page frames by the names that routes use. */
  layouts?: Readonly<Record<string, Lazy<Component>>>
  /** Dialogs that any component opens by name. */
  dialogs?: Readonly<Record<string, Lazy<Component>>>
  /** Components that templates of every area may use by their registered name. */
  components?: Readonly<Record<string, Lazy<Component>>>
  /** Store modules by namespace. A module's own state is nobody else's business. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  stores?: Readonly<Record<string, Lazy<Module<any, unknown>>>>
  /** Namespaces that load at sign-in; the others load before the first page that names them. */
  storesAtStart?: readonly string[]
  /**
   * How changes that wait for the signal are named and opened, by their method. `open` is given what was typed, and ends
   * when its form has been closed. `words` tells by it in one line what else would look alike. `sent` is given the result of
   * what an ended page had left to this one: there is no form any more that would go on from there. `givenUp` is given what
   * was typed once somebody doesn't want it stored any more. `anyway` stands on the button that stores it in spite of what
   * others have changed, where there are no values of one's own. `now` says what these have written, if that is a code.
   * What `isAlong` was recorded with another work, and is none of its own.
   */
  changes?: Readonly<
    Record<
      string,
      {
        label: string
        words?: Lazy<Component>
        open?: Lazy<(typed: never) => Promise<unknown>>
        sent?: Lazy<(result: never) => unknown>
        givenUp?: Lazy<(typed: never) => unknown>
        anyway?: string
        now?: Lazy<(others: never) => string>
        isAlong?: boolean
      }
    >
  >
  keeps?: Lazy<Kept>
  map?: MapSlots
  start?: (app: App) => void
}

export const area = (said: Area): Area => said

export interface DialogOptions<Props = Record<string, unknown>> {
  props?: Props
  on?: Record<string, (...told: never[]) => unknown>
}

type Dialog = new (...args: never[]) => { $props: object }
/** What the frame gives by itself. */
type Given = keyof VNodeProps | keyof AllowedComponentProps | 'value' | `on${string}`

/**
 * How an area's dialogs are opened; what that gives takes the dialog away unanswered. Each area adds its own, so that
 * `$dialog` knows the properties of them all:
 * `declare module 'vue' { interface GlobalDialogs extends DialogsOf<typeof dialogs> {} }`
 */
export type DialogsOf<Said> = {
  [Name in keyof Said]: Said[Name] extends Lazy<infer Shown>
    ? (
        options?: DialogOptions<Shown extends Dialog ? Omit<InstanceType<Shown>['$props'], Given> : object>,
      ) => () => void
    : never
}

/**
 * An area's store modules for `act`, `commit` and their kin, which check by them what is asked of the store. Each area adds
 * its own: `declare module 'vue' { interface StoreModules extends StoresOf<typeof stores> {} }`
 */
export type StoresOf<Said> = { [Name in keyof Said]: Said[Name] extends Lazy<infer Kept> ? Kept : never }

declare module 'vue' {
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type
  interface GlobalDialogs {}
  // eslint-disable-next-line @typescript-eslint/no-empty-object-type
  interface StoreModules {}
  interface ComponentCustomProperties {
    $dialog: Readonly<GlobalDialogs>
  }
}

const all: Area[] = []
export const areas: readonly Area[] = all
export function addAreas(found: Iterable<Area>): void {
  all.push(...found)
}
