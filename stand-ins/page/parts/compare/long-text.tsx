/**
 * A text in pieces, of which the browser lays out only those that are seen: one that is long, or a single line, would hold the
 * window up for minutes. A piece ends with a line, if it has one.
 */
export function LongText({ text }: { text: string }) {
  const pieces = text.match(/.{1,10000}(?:\n|$)|.{1,10000}/gsu) ?? []
  if (pieces.length < 2) return text
  return pieces.map((piece, at) => (
    <div key={at} class="long">
      {piece}
    </div>
  ))
}
