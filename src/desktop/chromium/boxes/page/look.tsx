/** How the layer's own pages look: quiet, and light or dark as their document says. */
const LOOK = `
:root {
  --sheet: light-dark(#f6f9fa, #182025);
  --card: light-dark(#ffffff, #212b31);
  --line: light-dark(#cdd7de, #313e46);
  --edge: light-dark(#7d8d98, #72838e);
  --ink: light-dark(#1c2831, #e3eaee);
  --soft: light-dark(#4a5b67, #a6b5be);
  --now: light-dark(#0b5f82, #6cc4e4);
  --now-tint: light-dark(#d5e8f0, #173f50);
  --warn: light-dark(#96430f, #f0a876);
  --on: light-dark(#ffffff, #0c1a20);
}
* { box-sizing: border-box; }
html, body { margin: 0; height: 100%; background: var(--sheet); color: var(--ink); }
body { font: 13px/1.45 system-ui, 'Segoe UI', Cantarell, 'Noto Sans', sans-serif; user-select: none; cursor: default; }
button, input, select { font: inherit; color: inherit; }
button {
  min-height: 30px; padding: 4px 16px; border: 1px solid var(--edge); border-radius: 5px; background: var(--card);
  cursor: pointer;
}
button:hover { background: var(--now-tint); }
button.standard { background: var(--now); border-color: var(--now); color: var(--on); font-weight: 600; }
button.standard:hover { filter: brightness(1.1); }
button:disabled { opacity: 0.45; cursor: default; }
input, select { min-height: 30px; padding: 3px 8px; border: 1px solid var(--edge); border-radius: 5px; background: var(--card); }
:focus-visible { outline: 2px solid var(--now); outline-offset: 2px; }
`

export function dress(more: string): void {
  const style = document.createElement('style')
  style.textContent = LOOK + more
  document.head.append(style)
}

/** Calls back once the empty document is there to be drawn on. */
export function whenThere(draw: (body: HTMLElement) => void): void {
  if (document.body) draw(document.body)
  else document.addEventListener('DOMContentLoaded', () => draw(document.body), { once: true })
}

const SHAPES = {
  folder: 'M3 7a2 2 0 0 1 2-2h4l2 2h8a2 2 0 0 1 2 2v8a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2Z',
  file: 'M14 3H7a2 2 0 0 0-2 2v14a2 2 0 0 0 2 2h10a2 2 0 0 0 2-2V8Zm0 0v5h5',
  above: 'M12 19V5m-7 7 7-7 7 7',
  warning: 'M12 9v4m0 4h.01M10.3 3.9 1.8 18a2 2 0 0 0 1.7 3h17a2 2 0 0 0 1.7-3L13.7 3.9a2 2 0 0 0-3.4 0Z',
  question: 'M2 12a10 10 0 1 0 20 0 10 10 0 0 0-20 0m7.1-3a3 3 0 0 1 5.8 1c0 2-3 3-3 3m.1 4h.01',
  info: 'M2 12a10 10 0 1 0 20 0 10 10 0 0 0-20 0m10 4v-4m0-4h.01',
}

export const Drawing = ({ of }: { of: keyof typeof SHAPES }) => (
  <svg
    class={of}
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    stroke-width="1.8"
    stroke-linecap="round"
    stroke-linejoin="round"
    aria-hidden="true"
  >
    <path d={SHAPES[of]} />
  </svg>
)
