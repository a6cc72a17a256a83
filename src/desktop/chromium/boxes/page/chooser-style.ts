/** How high a file's line is. */
export const ROW = 30

/**
 * The page is a grid of two columns and five rows. The places fill the first four rows on the
 * left, and the form runs below both columns. The list is put into row 4 by number, because the
 * message and the text line above it come and go; without that it could slip out of the one row
 * that stretches. The height of a line is written in from ROW, so 30 gives "height: 30px", and
 * code that counts with ROW stays in step with what is drawn. The colours are variables that this
 * text doesn't define, so the page must get them elsewhere.
 */
export const STYLE = `
main { height: 100%; display: grid; grid-template: auto auto auto 1fr auto / 150px 1fr; }
nav { grid-row: 1 / 5; padding: 12px 8px; overflow: auto; border-right: 1px solid var(--line); }
nav button { display: block; width: 100%; border: 0; background: none; text-align: left; padding: 5px 10px; }
nav button.here { background: var(--now-tint); font-weight: 600; }
header { display: flex; gap: 8px; align-items: center; padding: 12px 14px 10px; min-width: 0; }
header .up { padding: 4px 8px; }
header ol { flex: 1; display: flex; min-width: 0; margin: 0; padding: 0; list-style: none; justify-content: flex-start; overflow: hidden; }
header li { display: flex; align-items: center; min-width: 0; flex-shrink: 1; }
header li:last-child { flex-shrink: 0; max-width: 60%; }
header li + li::before { content: '›'; color: var(--soft); }
header li button { border: 0; background: none; padding: 4px 7px; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
header li:last-child button { font-weight: 600; }
header > button { flex: none; }
.line { flex: 1; }
main > .line { margin: 0 14px 10px; grid-column: 2; }
.message { grid-column: 2; margin: 0 14px 10px; color: var(--soft); }
.list { grid-column: 2; grid-row: 4; overflow: auto; background: var(--card); border-top: 1px solid var(--line); outline: none; }
.list:focus-visible > .at { outline: 2px solid var(--now); outline-offset: -2px; }
.list > div { display: grid; grid-template-columns: 18px 1fr 110px 70px; gap: 10px; align-items: center; height: ${ROW}px; padding: 0 14px; }
.list > div:hover { background: var(--sheet); }
.list > div[aria-selected='true'] { background: var(--now-tint); }
.list > div > span { color: var(--soft); white-space: nowrap; overflow: hidden; text-overflow: ellipsis; }
.list > div > .name { color: var(--ink); }
.list > .faint { opacity: 0.55; }
.list .size { text-align: right; }
.list > p { text-align: center; color: var(--soft); margin-top: 40px; }
svg { width: 18px; height: 18px; display: block; color: var(--soft); }
svg.folder { color: var(--now); fill: var(--now-tint); }
form { grid-column: 1 / 3; display: flex; gap: 8px; align-items: center; padding: 12px 14px; border-top: 1px solid var(--line); }
form .left { flex: 1; min-width: 0; }
form .left output { display: block; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
form label { display: flex; gap: 8px; align-items: center; }
form input { flex: 1; min-width: 0; }
form .left .problem { color: var(--warn); font-weight: 600; }
`
