let isService = false

/** Whether this process is the background service: it keeps at hand what others then ask of it. */
export function isServiceProcess(): boolean {
  return isService
}

export function becomeServiceProcess(): void {
  isService = true
}

/** Whether this process is linked to the background service, which then holds the bells of its projects. */
let linked: () => boolean = () => false

export function isServiceLinked(): boolean {
  return linked()
}

export function joinServiceLink(test: () => boolean): void {
  linked = test
}
