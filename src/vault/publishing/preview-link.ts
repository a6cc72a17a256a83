export type LinkPreview =
  { ok: true; name: string; leaves: { path: string; size: number }[]; bytes: number } | { ok: false; error: string }

/** Lists what a shared link holds without receiving it. */
export function previewLink(_link: string): Promise<LinkPreview> {
  throw new Error('not built yet')
}
