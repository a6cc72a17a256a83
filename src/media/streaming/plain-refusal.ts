import type { ServerResponse } from 'node:http'

/** Says in plain text why there is nothing, or hangs up when the answer has already begun. */
export function refuse(response: ServerResponse, status: number, text: string): void {
  if (response.headersSent) return void response.destroy()
  response.writeHead(status, { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' }).end(text)
}
