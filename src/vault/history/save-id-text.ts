export const BAD_SAVE_ID = 'bad version id'

/** Whether a text can name a save by its id: 6 to 64 digits of it, in lower case. */
export function isSaveIdText(text: unknown): text is string {
  return typeof text === 'string' && /^[0-9a-f]{6,64}$/.test(text)
}
