const UNITS = ['bytes', 'KiB', 'MiB', 'GiB']

/** A size as progress lines write it, such as `1.50 MiB`. */
export function sizeWords(bytes: number): string {
  let unit = 0
  let size = bytes
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024
    unit++
  }
  return `${unit === 0 ? size : size.toFixed(2)} ${UNITS[unit]}`
}
