/** What a program said, or is told. */
export const ProgramText = ({ text, label }: { text: string; label: string }) => (
  // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and the keyboard must reach it
  <article class="log" tabIndex={0} aria-label={label}>
    {text}
  </article>
)
