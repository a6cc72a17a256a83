const HEAD = 'data:image/webp;base64,'

/** A WebP picture as the page can show it at once. */
export const webpAddress = (bytes: Uint8Array): string =>
  HEAD + Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')

/** The bytes of a picture that is given as a data address. */
export const addressBytes = (address: string): Buffer => Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
