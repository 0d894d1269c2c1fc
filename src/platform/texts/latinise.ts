/** Without diacritics and in small letters: "Žlutý kůň" is found by "zluty". */
export const latinise = (text: string): string => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()
