/**
 * Makes DOM nodes by hand. `element` creates a tag, sets its properties and appends its content,
 * and the button and link makers are thin calls of it. Icons take a path of their own, because SVG
 * needs namespaced nodes; a finished icon can go into `element` as content. No state is kept, so
 * each call gives a new node.
 */
type Content = Node | string | number | null | undefined | false

/** An element for what the map shows outside of components. Texts go in as texts, whatever they hold. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  values: Partial<Omit<HTMLElementTagNameMap[Tag], 'style'>> & { style?: string } = {},
  ...content: Content[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag)
  const { style, ...others } = values
  if (style) made.style.cssText = style
  // These are set as properties, not attributes, hence `className` and `onclick`. An attribute
  // such as `aria-label` is set on the result.
  Object.assign(made, others)
  // Only null, undefined and false are dropped, so `condition && node` can be passed, while 0 is
  // still written as "0".
  made.append(...content.filter(part => part !== null && part !== undefined && part !== false).map(textOrNode))
  return made
}

const textOrNode = (part: Content) => (typeof part === 'number' ? String(part) : (part as Node | string))

export function button(text: string, onClick: () => void): HTMLButtonElement {
  return element('button', { type: 'button', className: 'orv-map-action', onclick: onClick }, text)
}

/** A link that leaves the map where it is. */
export function link(text: string, href: string, className = 'orv-map-link'): HTMLAnchorElement {
  return element('a', { href, target: '_blank', rel: 'noopener', className }, text)
}

/**
 * Path data for the 24 by 24 viewBox that `icon` sets; a shape drawn to another scale would be cut
 * off or too small.
 */
const shapes = {
  home: 'M10 20v-6h4v6h5v-8h3L12 3 2 12h3v8z',
  move: 'M10 9h4V6h3l-5-5-5 5h3v3zm-1 1H6V7l-5 5 5 5v-3h3v-4zm14 2-5-5v3h-3v4h3v3l5-5zm-9 3h-4v3H7l5 5 5-5h-3v-3z',
  marker: 'M12 2C8 2 5 5 5 9c0 5.3 7 13 7 13s7-7.7 7-13c0-4-3-7-7-7zm0 9.5a2.5 2.5 0 1 1 0-5 2.5 2.5 0 0 1 0 5z',
  polygon: 'M12 3 3 10l3.5 10h11L21 10zm0 2.5 6.6 5.2L16 18H8l-2.6-7.3z',
  polyline:
    'M4 20a2 2 0 1 1 1.7-3l5-6.5A2 2 0 1 1 14 9.4l4-3.2A2 2 0 1 1 19.2 8l-4 3.2a2 2 0 0 1-2.9 1.1l-5 6.5A2 2 0 0 1 4 20z',
  undo: 'M12.5 8C9.8 8 7.4 9 5.6 10.6L2 7v9h9l-3.6-3.6A8 8 0 0 1 20 16l2.4-.8A10.5 10.5 0 0 0 12.5 8z',
  done: 'M9 16.2 4.8 12l-1.4 1.4L9 19 21 7l-1.4-1.4z',
}

export function icon(name: keyof typeof shapes): SVGSVGElement {
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  // Screen readers skip the picture, so a button that shows only an icon needs a label of its own.
  for (const [key, value] of Object.entries({ viewBox: '0 0 24 24', width: '22', height: '22', 'aria-hidden': 'true' }))
    drawing.setAttribute(key, value)
  // A path from plain `createElement` would be an unknown HTML element and draw nothing.
  const path = document.createElementNS(drawing.namespaceURI, 'path')
  path.setAttribute('fill', 'currentColor')
  path.setAttribute('d', shapes[name])
  drawing.append(path)
  return drawing
}
