/** What has arrived on standard input when it ends, or when the time is up: some agents never close it. */
export function readStdin(limitMs = 2000): Promise<string> {
  const input = process.stdin
  if (input.isTTY) return Promise.resolve('')
  return new Promise(resolve => {
    const chunks: Buffer[] = []
    const done = () => {
      clearTimeout(timer)
      input.removeListener('data', take)
      // An open pipe would keep this process alive.
      input.pause()
      input.destroy()
      resolve(Buffer.concat(chunks).toString('utf8'))
    }
    const take = (chunk: Buffer | string) => chunks.push(Buffer.from(chunk))
    const timer = setTimeout(done, limitMs)
    input.on('data', take)
    input.once('end', done)
    input.on('error', done)
  })
}
