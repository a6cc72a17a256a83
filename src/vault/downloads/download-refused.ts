/** A refusal of something that downloads; when the download is what was refused, with its weight and what stands against it. */
export type DownloadRefused = {
  ok: false
  error: string
  code?: string
  bytes?: number
  limit?: number | null
  free?: number | null
}
