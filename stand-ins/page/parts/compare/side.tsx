import type { Version } from '../../state/version-content.ts'

/** One of two versions, and how it is told from the other: "Save 209", "3 Dec, Ben". */
export type Side = { of: Version; title: string; about: string }
/** Rust is the earlier or the other version, blue the later one, or yours. */
export type Hue = 'then' | 'now'

export function SideName({ side, hue }: { side: Side; hue: Hue }) {
  return (
    <header>
      <b class={hue}>{side.title}</b> <small class="cut">{side.about}</small>
    </header>
  )
}
