const ADDRESS = /^\w+(?:[.-]\w+)*@\w+(?:[.-]\w+)*\.\w+$/

/** An e-mail address as farms have them; quick with any text, however long. */
export const isAddress = (text: string): boolean => ADDRESS.test(text)
