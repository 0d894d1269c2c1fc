import { shallowReactive } from 'vue'
import type { Component } from 'vue'
import type { Permission } from '../../platform/data.ts'
import type { OpenMap } from './openMap.ts'
import type { FieldOnMap } from './screen.ts'

type Lazy = () => Promise<{ default: Component }>
type Props = (map: OpenMap) => object

interface Part {
  name: string
  /** Key of the text. */
  label: string
  icon: string
  component: Lazy
  props?: Props
  /** Any of these; company administrators may all. */
  may?: readonly Permission[]
}

/** A tool with a side panel. */
export type PanelPart = Part
/** A floating dialog with a button in the map's corner. */
export interface DialogPart extends Part {
  /** Opened by other parts alone. */
  noButton?: boolean
  onClose?: (map: OpenMap) => void
}

/** What can be done with a field, beside what its window does by itself. */
export interface FieldAction {
  name: string
  label: string
  icon: string
  may?: readonly Permission[]
  run: (map: OpenMap, field: FieldOnMap) => unknown
}

export interface MapParts {
  panels?: readonly PanelPart[]
  dialogs?: readonly DialogPart[]
  fieldActions?: readonly FieldAction[]
  /** Runs each time the map screen opens; what it puts on the map goes in `map.screen.onLeave`. */
  start?: (map: OpenMap) => void
}

export const panels = shallowReactive<PanelPart[]>([])
export const dialogs = shallowReactive<DialogPart[]>([])
export const fieldActions = shallowReactive<FieldAction[]>([])
export const starts = shallowReactive<((map: OpenMap) => void)[]>([])

/** The order of the tools, whoever brings them. */
const ORDER = ['search', 'fields', 'machines', 'tracks', 'sensors']
const place = ({ name }: { name: string }) => (ORDER.indexOf(name) + ORDER.length + 1) % (ORDER.length + 1)

function put<T extends { name: string }>(list: T[], added: readonly T[] = []): void {
  for (const part of added) {
    const there = list.findIndex(({ name }) => name === part.name)
    if (there < 0) list.push(part)
    else list[there] = part
  }
}

/** Adds a tool, a dialog or an action to the map screen; one of the same name takes the former one's place. */
export function addToMap({ panels: tools, dialogs: windows, fieldActions: actions, start }: MapParts): void {
  put(panels, tools)
  panels.sort((one, other) => place(one) - place(other))
  put(dialogs, windows)
  put(fieldActions, actions)
  if (start) starts.push(start)
}
