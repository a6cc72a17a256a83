/** Whether two texts name one address: a browser writes some letters its own way. */
export function isSameAddress(one: string, other: string): boolean {
  if (one === other) return true
  return URL.canParse(one) && URL.canParse(other) && new URL(one).href === new URL(other).href
}
