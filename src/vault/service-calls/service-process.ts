let isService = false

/** Whether this process is the background service: it keeps at hand what others then ask of it. */
export function isServiceProcess(): boolean {
  return isService
}

export function becomeServiceProcess(): void {
  isService = true
}
