/** An agent's file that we would damage by changing it. It stays as it is, and the person hears why. */
export class ConfigUnreadable extends Error {
  override name = 'ConfigUnreadable'
  file: string

  constructor(file: string, why: string) {
    super(`not added: ${file} is ${why}; add Velloran there by hand`)
    this.file = file
  }
}
