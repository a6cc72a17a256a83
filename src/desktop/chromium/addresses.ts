// A browser can't be taught a scheme from outside. It sees another address, and the rest of the program `app://local`.

const OURS = 'app://local'
const SEEN = 'http://app.localhost'

/** What the browser calls the origin of our pages. */
export const appOrigin = SEEN

export const forBrowser = (address: string): string => moved(address, OURS, SEEN)
export const fromBrowser = (address: string): string => moved(address, SEEN, OURS)

function moved(address: string, from: string, to: string): string {
  const rest = address.startsWith(from) ? address.slice(from.length) : undefined
  return rest === undefined || !/^([/?#]|$)/.test(rest) ? address : to + rest
}

export const withoutHash = (address: string): string => address.replace(/#.*/s, '')
