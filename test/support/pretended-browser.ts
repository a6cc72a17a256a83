import { vi } from 'vitest'

/** What the state of the page needs of its window. Velloran answers `calls` there, and never anything else. */
export function pretendBrowser(calls: object = {}, place?: object): void {
  vi.stubGlobal('location', { hash: place ? `#${encodeURIComponent(JSON.stringify(place))}` : '' })
  vi.stubGlobal('history', { replaceState() {} })
  vi.stubGlobal('localStorage', { getItem: () => null, setItem() {} })
  vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {} }))
  vi.stubGlobal('requestAnimationFrame', setImmediate)
  vi.stubGlobal('navigator', { userAgent: '' })
  const silent = () => new Promise(() => {})
  vi.stubGlobal('velloranAPI', new Proxy(calls, { get: (all, name) => Reflect.get(all, name) ?? silent }))
}
