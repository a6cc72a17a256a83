const cell = new Int32Array(new SharedArrayBuffer(4))

/** Holds this thread, and with it the event loop, for a moment, without working the processor. */
export function sleepSync(ms: number): void {
  Atomics.wait(cell, 0, 0, ms)
}
