/*
 * Lays files out as a tar whose total length is known before the content is read. Each file gives
 * a header, its content and zeros up to the next 512-byte block, and two zero blocks end the
 * whole. isPlain decides whether one block is header enough or an extended one must go before it;
 * tarOf and headerOf both ask it, so that the length told and the bytes made agree.
 */
import { type Archive, type ArchivedFile, archiveOf, filePart, madePart, modeOf } from './archive.ts'

const BLOCK = 512
const NAME_MOST = 100
const SIZE_MOST = 0o77777777777

/** A tar of plain files. Long names and sizes stand in an extended header before their file. */
export function tarOf(files: ArchivedFile[], time: number): Archive {
  const parts = files.flatMap(file => {
    const head = () => headerOf(file, time)
    // A plain header is one block; a longer one is made here once just to be measured, and again
    // when it is read.
    const headSize = isPlain(file) ? BLOCK : head().length
    return [madePart(headSize, head), filePart(file), madePart(restOfBlock(file.size), () => fill(file.size))]
  })
  return archiveOf([...parts, madePart(2 * BLOCK, () => Buffer.alloc(2 * BLOCK))])
}

function isPlain({ path, size }: ArchivedFile): boolean {
  return Buffer.byteLength(path) <= NAME_MOST && size <= SIZE_MOST
}

function headerOf(file: ArchivedFile, time: number): Buffer {
  const name = Buffer.from(file.path)
  if (isPlain(file)) return block(name, file.size, time, '0', modeOf(file))
  const records = Buffer.from(record('path', file.path) + record('size', String(file.size)))
  const extended = [block(Buffer.from('extended'), records.length, time, 'x'), records, fill(records.length)]
  return Buffer.concat([
    ...extended,
    block(name.subarray(0, NAME_MOST), Math.min(file.size, SIZE_MOST), time, '0', modeOf(file)),
  ])
}

/** A record tells its own length, the digits of that length included. */
function record(key: string, value: string): string {
  const rest = ` ${key}=${value}\n`
  let length = Buffer.byteLength(rest)
  // The digits count too, so the length grows until it fits itself: ` size=5000` and its newline
  // are 11 bytes, two digits make 13, and 13 still has two digits.
  while (length !== Buffer.byteLength(rest) + String(length).length)
    length = Buffer.byteLength(rest) + String(length).length
  return `${length}${rest}`
}

function block(name: Buffer, size: number, time: number, type: string, mode = 0o644): Buffer {
  const bytes = Buffer.alloc(BLOCK)
  name.copy(bytes, 0)
  bytes.write(`${mode.toString(8).padStart(7, '0')}\0`, 100)
  bytes.write('0000000\0', 108)
  bytes.write('0000000\0', 116)
  bytes.write(`${size.toString(8).padStart(11, '0')}\0`, 124)
  bytes.write(
    `${Math.floor(time / 1000)
      .toString(8)
      .padStart(11, '0')}\0`,
    136,
  )
  bytes.write('        ', 148)
  bytes.write(type, 156)
  bytes.write('ustar\x0000', 257)
  // The sum is taken while its own eight bytes are spaces, as the format asks, so all other fields
  // must be written before it.
  const sum = bytes.reduce((total, byte) => total + byte, 0)
  bytes.write(`${sum.toString(8).padStart(6, '0')}\0 `, 148)
  return bytes
}

function fill(size: number): Buffer {
  return Buffer.alloc(restOfBlock(size))
}

function restOfBlock(size: number): number {
  // 5000 bytes leave 392 in the last block and need 120 more; the outer remainder turns 512 into 0
  // where the size already fits.
  return (BLOCK - (size % BLOCK)) % BLOCK
}
