/** Letters that are no letter with a mark to Unicode, though people write them without it. */
const letters: Record<string, string> = { ł: 'l', Ł: 'L', ø: 'o', Ø: 'O', đ: 'd', Đ: 'D' }

/** Without diacritics, in the letters' own case. */
export const withoutMarks = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[łŁøØđĐ]/g, letter => letters[letter]!)

/** Without diacritics and in small letters: "Žlutý kůň" is found by "zluty". */
export const latinise = (text: string): string => withoutMarks(text).toLowerCase()
