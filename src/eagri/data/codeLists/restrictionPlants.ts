const splitAt = (separator: string) => (text: string) => text.split(separator)
const enumerated = (text: string) => text.split(', ').flatMap(splitAt(' a '))

/** The phrases by which a note names crops, with the way it lists them; the first that fits counts. */
const phrases: readonly [phrase: RegExp, split: (text: string) => string[]][] = [
  // "Aplikace do pšenice ozimé a ječmene jarního: …", also where the next sentence begins with "SPe3"
  [/^(?:Aplikace do |Aplikace_|Při aplikaci do |Pro aplikaci do |Podzimní aplikace)?(.+)[:S]/, enumerated],
  [/při aplikaci do (.+)[.,]/, splitAt(', ')],
  [/\(Platí pro aplikaci do (.+)\)/, enumerated],
]

/** Crops that a restriction is limited to by its note. */
export function plantsIn(note: string): string[] | undefined {
  for (const [phrase, split] of phrases) {
    const plants = phrase.exec(note)?.[1]
    if (plants) return split(plants)
  }
  return undefined
}
