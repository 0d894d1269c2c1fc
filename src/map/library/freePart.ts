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
  return cards.reduce<Box>(
    (free, card) => {
      if (!touch(free, card)) return free
      const sides = [
        { ...free, left: card.right },
        { ...free, right: card.left },
        { ...free, top: card.bottom },
        { ...free, bottom: card.top },
      ].filter(side => width(side) >= LEAST && height(side) >= LEAST)
      return sides.sort((one, other) => size(other) - size(one))[0] ?? free
    },
    { left, right, top, bottom },
  )
}

/** What to leave free at the edges of the map, so that nothing lies under a card. */
export function freeEdges(map: Box, cards: readonly Box[]): google.maps.Padding {
  const free = freePart(map, cards)
  return {
    left: free.left - map.left + MARGIN,
    right: map.right - free.right + MARGIN,
    top: free.top - map.top + MARGIN,
    bottom: map.bottom - free.bottom + MARGIN,
  }
}
