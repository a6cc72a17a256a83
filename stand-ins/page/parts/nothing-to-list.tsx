import type { ComponentChildren } from 'preact'

/** Grey rows in place of what is still on its way. */
export function Ghosts() {
  return (
    <div class="scroll" aria-busy="true">
      {[60, 45, 70, 50, 65].map(wide => (
        <div class="file" key={wide}>
          <span class="thumb ghost" />
          <span class="grow">
            <i class="ghost" style={{ width: `${wide}%` }} />
            <i class="ghost" style={{ width: `${wide / 2}%` }} />
          </span>
        </div>
      ))}
    </div>
  )
}

/** One sentence and the next step, where there is nothing to list. */
export function Empty({ title, children }: { title: string; children?: ComponentChildren }) {
  return (
    <div class="none">
      <b>{title}</b>
      {children}
    </div>
  )
}
