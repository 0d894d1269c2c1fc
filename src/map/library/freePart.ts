type Box = Pick<DOMRect, 'left' | 'right' | 'top' | 'bottom'>

/** Pixels between the edge and what is shown, and the least that is left to show it in. */
const [MARGIN, LEAST] = [24, 150]

const width = ({ left, right }: Box) => right - left
const height = ({ top, bottom }: Box) => bottom - top
const size = (box: Box) => width(box) * height(box)
const touch = (one: Box, other: Box) =>
  one.left < other.right && other.left < one.right && one.top < other.bottom && other.top < one.bottom

/** The largest part of the map beside the cards that float over it. One that leaves no room is put up with. */
function freePart({ left, right, top, bottom }: Box, cards: readonly Box[]): Box {
  const parts = cards.reduce<Box[]>(
    (free, card) => {
      const beside = free.flatMap(part => (touch(part, card) ? partsBeside(part, card) : [part]))
      return beside.length ? beside : free
    },
    [{ left, right, top, bottom }],
  )
  return parts.reduce((largest, part) => (size(part) > size(largest) ? part : largest))
}

const partsBeside = (part: Box, card: Box): Box[] =>
  [
    { ...part, left: card.right },
    { ...part, right: card.left },
    { ...part, top: card.bottom },
    { ...part, bottom: card.top },
  ].filter(side => width(side) >= LEAST && height(side) >= LEAST)

/** What to leave free at the edges of the map, so that nothing lies under a card. */
export function freeEdges(map: Box, cards: readonly Box[]): Required<google.maps.Padding> {
  const free = freePart(map, cards)
  return {
    left: free.left - map.left + MARGIN,
    right: map.right - free.right + MARGIN,
    top: free.top - map.top + MARGIN,
    bottom: map.bottom - free.bottom + MARGIN,
  }
}

/** The same, but told anew whenever it is read: a map that is fitted again finds other cards over it. */
export function presentEdges(boxes: () => [map: Box, ...cards: Box[]]): google.maps.Padding {
  const edges = () => {
    const [map, ...cards] = boxes()
    return freeEdges(map, cards)
  }
  return {
    get left() {
      return edges().left
    },
    get right() {
      return edges().right
    },
    get top() {
      return edges().top
    },
    get bottom() {
      return edges().bottom
    },
  }
}

/**
 * How far what is shown has to move, in pixels, so that a card doesn't lie over it and it stays on the map. The shortest
 * way is taken; nothing where there is none.
 */
export function wayOut(map: Box, card: Box, shown: Box): { x: number; y: number } | undefined {
  if (!touch(card, shown)) return { x: 0, y: 0 }
  const ways = [
    { x: card.left - shown.right - MARGIN, y: 0 },
    { x: card.right - shown.left + MARGIN, y: 0 },
    { x: 0, y: card.top - shown.bottom - MARGIN },
    { x: 0, y: card.bottom - shown.top + MARGIN },
  ].filter(
    ({ x, y }) =>
      shown.left + x >= map.left &&
      shown.right + x <= map.right &&
      shown.top + y >= map.top &&
      shown.bottom + y <= map.bottom,
  )
  return ways.sort((one, other) => Math.abs(one.x + one.y) - Math.abs(other.x + other.y))[0]
}
