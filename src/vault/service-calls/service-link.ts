/** Whether this process is linked to the background service, which then holds the bells of its projects. */
let linked: () => boolean = () => false

export function isServiceLinked(): boolean {
  return linked()
}

export function joinServiceLink(test: () => boolean): void {
  linked = test
}
