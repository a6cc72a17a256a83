import { expect, test } from 'vitest'
import { floorRefusal, refusedByFloor, resetForTests } from '../../cloud/update-required.ts'
import { unsavedOf } from '../../history/project-status.ts'
import { detailSaid, OLDER_COPY_STEP, OLDER_COPY_WORDS, OLDER_FORMAT_WORDS, olderFormatIn } from '../older-saves.ts'
import { cutKelm, scrubKelm } from './error-words.ts'
import { kelmRows, lineTail, realOutput } from './output-lines.ts'

test('rows of one kind are read out of mixed output', () => {
  const out =
    'plain\n{"tagName":"a","data":{"n":1}}\n{broken\n{"tagName":"b","data":{}}\n{"tagName":"a","data":{"n":2}}\n'
  expect(kelmRows(out, 'a')).toEqual([{ n: 1 }, { n: 2 }])
})

test.each([
  [true, '{"tagName":"complete","data":{"status":1,"error":{"message":"load: Tree invalid format"}}}', true],
  [true, '{"tagName":"log","data":{"level":"error","message":"Tree invalid format (3)"}}', true],
  [true, '{"tagName":"log","data":{"level":"warning","message":"Tree invalid format"}}', false],
  [false, '[Error] a node block of format 12 is not one this kelm reads', true],
  [true, '[Error] Tree invalid format', false],
  [false, '[Error] the message "Tree invalid formatting" is fine', false],
])('a run that ended well: %s, with %s, met an older save: %s', (ok, out, older) => {
  expect(olderFormatIn({ ok, out })).toBe(older)
})

test('an older copy is told in our words', () => {
  expect(detailSaid('saving\n[Error] Tree invalid format')).toBe(`${OLDER_COPY_WORDS} ${OLDER_COPY_STEP}`)
  expect(detailSaid('saving')).toBe('saving')
  expect(detailSaid(undefined)).toBeUndefined()
})

test.each([
  ['[Error] could not push\n   at src/remote.rs:120\nat kelm-core::x', 'could not push'],
  ['[Error] one\r\n\n  [error]  two   three', 'one two three'],
  ['[Error] load: dependency blob unsupported version', OLDER_FORMAT_WORDS],
  [
    '[Error] a.txt is held open by another program: close it and sync again',
    'a.txt is held open by another program: close it and sync again',
  ],
])('%j reads as %j', (text, said) => {
  expect(scrubKelm(text)).toBe(said)
})

test('a long error is cut, but for what a client that is too old is to do', async () => {
  expect(cutKelm('[Error] not enough room on the disk', -4)).toBe('disk')
  expect(cutKelm(`Remote latest revision is ${'a'.repeat(64)}\n[Error] no room`, -240)).toBe('no room')
  await refusedByFloor(new Response('{"minimum":"9.0.0"}', { status: 426 }))
  const told = (await floorRefusal())?.error ?? ''
  expect([cutKelm(told, -4), cutKelm(told, 0, 4)]).toEqual([told, told])
  resetForTests()
})

test.each([
  ['[Debug] Push 3/9 fragment(s), 1.50 MiB/4.00 MiB', ''],
  ['[Debug] Push 3/9 fragment(s), 1.50 MiB/4.00 MiBPushed 9 fragments', 'Pushed 9 fragments'],
  ['[Debug] Syncing 1/2 files, 3 bytes/4 bytes, 1/2 deleted, 1 merged[Debug] Syncing 2/2 filesAlready', 'Already'],
  ['[Debug] resolving', ''],
])('%j holds the output %j', (line, output) => {
  expect(realOutput(line)).toBe(output)
})

test('only the last 60 lines that are output are kept', () => {
  const tail = lineTail()
  for (let n = 1; n <= 1000; n++) {
    tail.add(`line ${n}`)
    tail.add('[Debug] Syncing 1/2 files')
  }
  const lines = tail.text().split('\n')
  expect([lines.length, lines[0], lines.at(-1)]).toEqual([60, 'line 941', 'line 1000'])
})

test('changed, added, deleted and moved files are told apart', () => {
  const diff = (data: object) => JSON.stringify({ tagName: 'fileDiff', data })
  const out = [
    diff({ path: 'a\\new.txt', action: 'add', patch: '--- other.txt@3\n' }),
    diff({ path: 'gone.txt', action: 'delete', patch: '' }),
    diff({ path: 'b.txt', action: 'move', patch: 'move from old/b.txt\nmove to b.txt' }),
    diff({ path: 'b.sh', action: 'move', patch: 'move from old.sh\nmove to b.sh\nold mode 100644\nnew mode 100755\n' }),
    diff({ path: 'c.txt', action: 'modify', patch: '--- before.txt@12\n+++ c.txt' }),
    diff({ path: 'd.txt', action: 'modify', patch: '--- d.txt@12\n+++ d.txt' }),
    diff({ path: 'run.sh', action: 'modify', patch: '--- run.sh\n+++ run.sh\nold mode 100755\nnew mode 100644\n' }),
    diff({ path: ' e\nf.txt', action: 'modify', patch: '---  e\nf.txt@12\n+++  e\nf.txt' }),
    '{"tagName":"fileDiff", cut short',
  ].join('\n')
  expect(unsavedOf(out, '\\')).toEqual([
    { rel: 'a/new.txt', change: 'A' },
    { rel: 'gone.txt', change: 'D' },
    { rel: 'b.txt', change: 'M', from: 'old/b.txt', isSame: true },
    { rel: 'b.sh', change: 'M', from: 'old.sh', runs: true },
    { rel: 'c.txt', change: 'M', from: 'before.txt' },
    { rel: 'd.txt', change: 'M' },
    { rel: 'run.sh', change: 'M', runs: false },
    { rel: ' e\nf.txt', change: 'M' },
  ])
})
