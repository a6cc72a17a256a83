/*
 * Holds pairs of a sentence as the terminal tells it and as the window shows it. `sentence` first
 * runs the text through its replacements in their order, then splits it into clauses and drops
 * those with a quarn command in backticks, and last sees to the capital and the full stop. A row
 * therefore often tests several replacements together, and a new replacement can change rows that
 * seem to have nothing to do with it.
 */
import { expect, test } from 'vitest'
import { sentence } from './reword-refusals.ts'

// Order shows in `pushing main: push needs write on plans 1.2, and you are a reader`: the
// beginning `pushing main: ` has to go first, because the next form is tied to the start of the
// text. In ``push it first (`quarn push`), or force`` the brackets go, then `, or force`, then
// `push` becomes `send`. The disk row goes through two steps as well: the error code and `, write`
// are taken off, and what is left becomes `the disk is full: make room there`.
test.each([
  ['sign in first (`quarn auth login`)', 'Sign in first.'],
  ['overlaps a folder that is already a project', 'That folder lies in a project, or holds one.'],
  ['push it first (`quarn push`), or force', 'Send it first.'],
  [
    "your badge on this project's team does not open its board (a visitor reads no posts)",
    "You can't read what this team says.",
  ],
  [
    'pushing main: push needs write on plans 1.2, and you are a reader. Nothing was attempted; ask whoever runs the project.',
    'You can read plans 1.2, and send nothing to it. Nothing was attempted; ask whoever runs the project.',
  ],
  [
    'push needs write on plans, and this sign-in is not on it: either it was removed, or you have no badge. Nothing went.',
    'You are not on plans, or the cloud has it no more. Nothing went.',
  ],
  ['it would be lost. Save and push first, or force to discard.', 'It would be lost. Save and send first.'],
  ['wait a moment. Or force to discard it.', 'Wait a moment.'],
  ['wait a moment (or push with --wait), then offload. Or force to discard it.', 'Wait a moment.'],
  [
    'plan.docx is held open by another program: close it and sync again',
    'plan.docx is held open by another program: close it, and try again.',
  ],
  ['the vault could not take this push just now', 'The cloud could not take anything just now.'],
  [
    'nothing was sent. Your saves go up with the next push once the network is back.',
    'Nothing was sent. Your saves are sent once the network is back, while Velloran runs.',
  ],
  ['the sign-in this push was asked with has ended', 'The sign-in that was to send this has ended.'],
  ['saved here, not pushed yet: the push failed', 'Saved here, not sent yet: sending failed.'],
  ['push.txt and a-push are kept', 'push.txt and a-push are kept.'],
  ['that waits (or push it as yourself with `quarn push --wait`)', 'That waits.'],
  ['fix them first (or say yes to keep them: quarn resolve ... --yes)', 'Fix them first.'],
  [
    'nothing was saved: if you meant it, say yes (`quarn commit --yes`); if not, `quarn restore <path>` puts it back.',
    'Nothing was saved: if you meant it, say yes.',
  ],
  ['the vault cannot be reached right now (ECONNREFUSED)', 'The cloud cannot be reached right now.'],
  ['the vault cannot be reached right now (UND_ERR_SOCKET)', 'The cloud cannot be reached right now.'],
  ['could not save: ENOSPC: no space left on device, write', 'Could not save: the disk is full: make room there.'],
  ['a merge waits here. Finish it with `quarn resolve <project> mine` first', 'A merge waits here.'],
  ['a.txt is in superposition, with a copy beside it', 'a.txt is in two versions, with a copy beside it.'],
  ['a version\'s name cannot begin with "-": -x', 'A line\'s name cannot begin with "-": -x.'],
  ['what should the version be called?', 'What should the line be called?'],
  ['kelm stopped before it answered', 'That stopped before it was done.'],
  ['pushing main: the vault does not answer', 'The cloud does not answer.'],
  ['it was removed. Publish it again to share it.', 'It was removed. For a while, its owner can bring it back.'],
  ['nothing is named "a". `quarn list` shows every project you can open.', 'Nothing is named "a".'],
  ['no program opens it (xdg-open ended with 3)', 'No program opens it.'],
  ['your files are still on this machine', 'Your files are still on this computer.'],
  ['no disk is here (yet)', 'No disk is here (yet)'],
  [
    'a.txt is in the way, and no save takes it (another version is swapped in here): settle it: quarn resolve <project> <choice> a.txt, then ask again',
    'a.txt is in two versions: choose one first.',
  ],
  [
    "Can't save yet: this folder is on v4 of main, and main has moved on to v9 (saved by Ann). Catch up to v9 first, then save again.",
    'The folder is on an earlier save: go to the newest first.',
  ],
  [
    'raw/r.txt is outside what this copy keeps: take it in first (`quarn sparse-checkout p add raw/r.txt`), then settle',
    'Switch the folder of raw/r.txt on first.',
  ],
  [
    "this copy's view leaves out raw/new.txt, which no save holds and which would be lost. Widen the view and save, or force to discard.",
    'raw/new.txt is in no save: switch its folder on, and save.',
  ],
])('%s: in the window, without the terminal’s commands', (told, shown) => {
  // The ends are compared too. `push.txt and a-push are kept` keeps its small letter since it
  // begins with a file's name, and neither `push` in it is a word alone. `no disk is here (yet)`
  // gets no full stop, as a closing bracket already ends it.
  expect(sentence(told)).toBe(shown)
})
