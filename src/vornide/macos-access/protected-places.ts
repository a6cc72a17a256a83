import { SLASHES_AT_END } from '../../base/text-ends.ts'

/** A place that macOS opens to a program only when the person allows it. */
type ProtectedPlace = { label: string; root: string }

const PHOTOS = 'Photos library'

export function protectedPlaces(home: string): ProtectedPlace[] {
  return [
    { label: 'Desktop', root: `${home}/Desktop` },
    { label: 'Documents', root: `${home}/Documents` },
    { label: 'Downloads', root: `${home}/Downloads` },
    { label: 'iCloud Drive', root: `${home}/Library/Mobile Documents` },
    { label: 'cloud drives', root: `${home}/Library/CloudStorage` },
    { label: "other apps' data", root: `${home}/Library/Containers` },
    { label: "other apps' data", root: `${home}/Library/Group Containers` },
    { label: 'removable and network volumes', root: '/Volumes' },
  ]
}

/** The protected place that a path lies in, by whichever of its two names macOS knows the path. */
export function placeOf(path: string, home: string): ProtectedPlace | null {
  const plain = path.replace(/^\/System\/Volumes\/Data(?=\/)/i, '')
  const place = protectedPlaces(home).find(({ root }) => isInside(plain, root))
  if (place) return place
  const photos = /^.*?\.photoslibrary(?=\/|$)/i.exec(plain)
  return photos ? { label: PHOTOS, root: photos[0] } : null
}

export function isInside(path: string, root: string): boolean {
  const above = keyOf(root)
  const key = keyOf(path)
  return above !== '' && (key === above || key.startsWith(`${above}/`))
}

/** The names of the places that hold any of the paths, each once. */
export function withheldLabels(paths: string[], home: string): string[] {
  const met = new Set(paths.map(path => placeOf(path, home)?.label))
  const labels = new Set([...protectedPlaces(home).map(place => place.label), PHOTOS])
  return [...labels].filter(label => met.has(label))
}

/** "Desktop, Documents and Downloads". */
export function sayList(labels: string[]): string {
  const last = labels.at(-1) ?? ''
  return labels.length < 2 ? last : `${labels.slice(0, -1).join(', ')} and ${last}`
}

/** macOS folds letter case. */
export const keyOf = (path: string) => withoutEnd(path).toLowerCase()

export const withoutEnd = (path: string) => path.replace(SLASHES_AT_END, '')
