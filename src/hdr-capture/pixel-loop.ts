// Puts the byte that a table has for it in place of each half float of a picture. It runs as WebAssembly: the process stands
// still meanwhile, and plain JavaScript takes twice as long. The program is what AssemblyScript 0.28 makes of this source
// with `asc loop.ts -O3 --noAssert --enable simd --runtime stub --importMemory`:
//
//   // Two pixels a step; a pair that is like the one before needs no look at the table, which lies at 0.
//   export function loop(from: usize, to: usize, end: usize): void {
//     let before = i64x2.splat(0), out: u64 = 0xff000000ff000000;
//     while (to < end) {
//       const both = v128.load(from);
//       if (v128.any_true(v128.xor(both, before))) {
//         before = both;
//         out = bgra(load<u64>(from)) | (bgra(load<u64>(from, 8)) << 32);
//       }
//       store<u64>(to, out);
//       from += 16; to += 8;
//     }
//   }
//   @inline function bgra(pixel: u64): u64 {
//     return 0xff000000 | (byte(pixel) << 16) | (byte(pixel >> 16) << 8) | byte(pixel >> 32);
//   }
//   @inline function byte(half: u64): u64 { return <u64>load<u8>(<usize>(half & 0xffff)); }
const PROGRAM =
  'AGFzbQEAAAABBwFgA39/fwACDwEDZW52Bm1lbW9yeQIAAAMCAQAHEQIEbG9vcAAABm1lbW9yeQIACsgBAcUBAgJ7AX5CgICA+I+AgIB/IQUDQC' +
  'ABIAJJBEAgAP0ABAAiBCAD/VH9UwRAIAApAwAiBUIgiEL//wODpzEAACAFQv//A4OnMQAAQhCGQoCAgPgPhCAFQhCIQv//A4OnMQAAQgiGhIQg' +
  'ACkDCCIFQiCIQv//A4OnMQAAIAVC//8Dg6cxAABCEIZCgICA+A+EIAVCEIhC//8Dg6cxAABCCIaEhEIghoQhBSAEIQMLIAEgBTcDACAAQRBqIQ' +
  'AgAUEIaiEBDAELCws='

const TABLE_BYTES = 65_536
/** Few enough to stay in the processor's own memory on their way. */
const PIXELS_A_TIME = 65_536
const FROM = TABLE_BYTES
const TO = FROM + PIXELS_A_TIME * 8
const PAGE_BYTES = 65_536

type Loop = { memory: Uint8Array; run(from: number, to: number, end: number): void }
let loop: Loop | undefined

/** `halves` has four half floats for each pixel, red first. `table` has a byte for each half float, and 0 for zero. */
export function bytesOfHalves(halves: Uint8Array, table: Uint8Array): Uint8Array {
  loop ??= openLoop()
  const { memory, run } = loop
  memory.set(table)
  const bgra = new Uint8Array(halves.length / 2)
  for (let at = 0; at < bgra.length; at += PIXELS_A_TIME * 4) {
    const some = halves.subarray(at * 2, (at + PIXELS_A_TIME * 4) * 2)
    memory.set(some, FROM)
    const end = TO + some.length / 2
    run(FROM, TO, end)
    bgra.set(memory.subarray(TO, end), at)
  }
  return bgra
}

function openLoop(): Loop {
  // The last step may write one pixel more than there are.
  const memory = new WebAssembly.Memory({ initial: (TO + PIXELS_A_TIME * 4) / PAGE_BYTES + 1 })
  const program = new WebAssembly.Module(Buffer.from(PROGRAM, 'base64'))
  const { exports } = new WebAssembly.Instance(program, { env: { memory } })
  return { memory: new Uint8Array(memory.buffer), run: exports.loop as Loop['run'] }
}
