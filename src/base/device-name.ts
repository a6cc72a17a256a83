/** Whether Windows takes a name, with any ending, for a device and not for a file: `con`, `nul.txt`, `lpt¹ .a`. */
export function isDeviceName(name: string): boolean {
  return /^(?:con|prn|aux|nul|(?:com|lpt)[0-9\u00b9\u00b2\u00b3]) *(?:\.|$)/i.test(name)
}
