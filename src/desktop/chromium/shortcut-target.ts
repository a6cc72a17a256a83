import { readFileSync } from 'node:fs'

const HEAD = 0x4c
const [HAS_ITEMS, HAS_PLACE] = [1, 2]
const [IS_ON_DRIVE, IS_ON_NETWORK] = [1, 2]

/** Where a shortcut of Windows leads, as its file tells; nothing for one to what has no path, as a printer. */
export function shortcutTarget(file: string): string | undefined {
  try {
    const bytes = readFileSync(file)
    const flags = bytes.readUInt32LE(0x14)
    if (bytes.readUInt32LE(0) !== HEAD || !(flags & HAS_PLACE)) return undefined
    const start = flags & HAS_ITEMS ? HEAD + 2 + bytes.readUInt16LE(HEAD) : HEAD
    return placeIn(bytes.subarray(start, start + bytes.readUInt32LE(start)))
  } catch {
    return undefined
  }
}

/** Its texts stand there in the letters of the computer's language, and once more in all where those were not enough. */
function placeIn(place: Buffer): string | undefined {
  const hasAll = place.readUInt32LE(4) >= 0x24
  const rest = hasAll ? wideAt(place, place.readUInt32LE(32)) : textAt(place, place.readUInt32LE(24))
  const kind = place.readUInt32LE(8)
  if (kind & IS_ON_DRIVE)
    return (hasAll ? wideAt(place, place.readUInt32LE(28)) : textAt(place, place.readUInt32LE(16))) + rest
  if (!(kind & IS_ON_NETWORK)) return undefined
  const share = place.subarray(place.readUInt32LE(20))
  const named = share.readUInt32LE(8)
  return `${named > 0x14 ? wideAt(share, share.readUInt32LE(20)) : textAt(share, named)}\\${rest}`
}

function textAt(bytes: Buffer, at: number): string {
  return new TextDecoder('windows-1252').decode(bytes.subarray(at, bytes.indexOf(0, at)))
}

function wideAt(bytes: Buffer, at: number): string {
  let end = at
  while (bytes.readUInt16LE(end) !== 0) end += 2
  return bytes.toString('utf16le', at, end)
}
