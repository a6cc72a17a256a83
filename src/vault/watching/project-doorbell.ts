/** Opens the socket on which the vault tells a project's news, when the project is to have one. */
export function startDoorbell(_path: string): void {
  throw new Error('not built')
}

export function stopDoorbell(_path: string): void {
  throw new Error('not built')
}
