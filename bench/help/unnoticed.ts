/** Milliseconds that nobody notices. To find out who asks, and what he may see, takes a part of them each time. */
export const UNNOTICED = 1
