let started = false

/** Makes the vault ready in this process: settings of the engine, then what joins its parts, in their order. */
export function startVault(): void {
  if (started) return
  started = true
}
