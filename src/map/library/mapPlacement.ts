import { session } from '../../platform/browser.ts'
import type { ShowOptions } from './orvanaMap.ts'
import { headerHeight } from './mapDefaults.ts'

/** Pixels that a side panel takes of the map. */
export const SIDE_PANEL = 360

/** A4 laid on its side, without its margins. */
const sheet = { top: '0', left: '0', right: 'auto', bottom: 'auto', width: '277mm', height: '190mm' }

/**
 * Where the map lies on the page. Its element stands outside the pages, as it outlives them, so it is moved over the
 * place that the page leaves it, and follows when the side menu is folded or the window changes.
 */
export class Placing {
  private readonly container: HTMLElement
  private readonly resized: () => void
  private options: ShowOptions = {}
  private panels = { right: 0, bottom: '0px' }
  private readonly observer: ResizeObserver
  private fullscreen = false
  private printing = false

  constructor(container: HTMLElement, resized: () => void) {
    this.container = container
    this.resized = resized
    this.observer = new ResizeObserver(() => this.place())
    // what is drawn for the screen would be cut off at the edge of the paper
    const print = (printing: boolean) => () => {
      this.printing = printing
      if (!container.hidden) this.place()
    }
    window.addEventListener('beforeprint', print(true))
    window.addEventListener('afterprint', print(false))
  }

  show(options: ShowOptions): void {
    this.options = options
    this.panels = { right: 0, bottom: '0px' }
    this.container.hidden = false
    Object.assign(this.container.style, {
      position: 'absolute',
      overflow: 'hidden',
      zIndex: '1',
      visibility: 'visible',
    })
    this.observer.disconnect()
    // a box moves also when the page around it changes
    for (const part of [options.over, document.querySelector('main'), document.body])
      if (part) this.observer.observe(part)
    this.place()
  }

  hide(): void {
    this.observer.disconnect()
    this.setFullscreen(false)
    this.container.hidden = true
    this.container.style.visibility = 'hidden'
  }

  setPanels(panels: Partial<typeof this.panels>): void {
    Object.assign(this.panels, panels)
    this.place()
  }

  setFullscreen(on: boolean, buttonId?: string): void {
    const icon = buttonId && document.getElementById(buttonId)?.querySelector('.material-icons')
    if (icon) icon.textContent = on ? 'fullscreen_exit' : 'fullscreen'
    this.fullscreen = on
    this.container.classList.toggle('page-fullscreen', on)
    this.container.classList.toggle('menu-left-opened', !on && session.get('menu-packaged') !== 1)
    document.querySelector('header')?.classList.toggle('hide', on)
    this.place()
  }

  private place(): void {
    const { over, height = '100%', width, stickRight } = this.options
    const { right, bottom } = this.panels
    const at = (values: Partial<CSSStyleDeclaration>) => Object.assign(this.container.style, values)
    if (this.printing) at(sheet)
    else if (this.fullscreen) at({ top: '0', left: '0', right: `${right}px`, bottom, height: 'auto', width: 'auto' })
    else if (over) {
      const parent = this.container.offsetParent?.getBoundingClientRect()
      const box = over.getBoundingClientRect()
      const [top, left] = [box.top - (parent?.top ?? 0), box.left - (parent?.left ?? 0)]
      const sizes = { width: `${box.width}px`, height: `${box.height}px`, right: 'auto', bottom: 'auto' }
      at({ top: `${top}px`, left: `${left}px`, ...sizes })
    } else {
      const whole = height === '100%'
      // the page leaves room for its header and its side menu, as wide as they are now
      const page = document.querySelector('main')
      const { paddingTop = `${headerHeight()}px`, paddingLeft = '0px' } = page ? getComputedStyle(page) : {}
      const [header, menu] = [parseFloat(paddingTop), parseFloat(paddingLeft)]
      at({
        top: `${header}px`,
        bottom: whole ? bottom : 'auto',
        height: whole ? (bottom === '0px' ? `calc(100% - ${header}px)` : 'auto') : height,
        width: width ?? 'auto',
        right: stickRight || !width ? `${right}px` : 'auto',
        left: stickRight && width ? 'auto' : `${menu}px`,
      })
    }
    this.resized()
  }
}
