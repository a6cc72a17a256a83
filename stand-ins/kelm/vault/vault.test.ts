/*
 * Runs the engine's commands against one cloud that is started for all tests, and checks what they
 * print, what then lies in the folders and what the stores still hold. The usual start is
 * published or shared, which give Ann a project on the vault and Bob a clone of it; run takes the
 * words of a command alone, while online takes a token first. Commands are awaited one after
 * another, since later steps count on the revisions that earlier ones made. Other helpers stand
 * between a copy and the cloud to break or shorten what passes, or change bytes in a store on the
 * disk.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { createServer as createHttpServer, request } from 'node:http'
import { type AddressInfo, connect, createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { PROOF_PATH } from '../../../src/base/server-proof.ts'
import { startCloud, type TestCloud } from '../../../test/support/cloud.ts'
import { type EngineCopy, engineCopy, kelm, newProject, recordsOf, vaultToken } from '../../../test/support/engine.ts'
import { tempFolder } from '../../../test/support/temp-folder.ts'
import { closeStore, openStore, type Store } from '../../store/database.ts'

/**
 * Set once before the first test and shared by all of them. The two strings are the credentials of
 * the accounts, from which vaultToken makes a new token wherever a test needs one.
 */
let cloud: TestCloud
let ann: string
let bob: string

beforeAll(async () => {
  cloud = await startCloud()
  // The client's agent for plain velloran addresses reads this key from the environment when it
  // connects, so it has to be there before the first online command.
  process.env.VELLORAN_CLOUD_KEY = cloud.env.VELLORAN_CLOUD_KEY
  ann = cloud.account('Ann').credential
  bob = cloud.account('Bob').credential
})
beforeEach(() => cloud.clear())

type Shared = { mine: EngineCopy; theirs: EngineCopy; id: string; annToken: string; bobToken: string }

/**
 * Counts up through the whole file and is not set back between tests, so each published project
 * gets an address of its own. After three of them it stands at 3 and the last name is project-2,
 * which is why the test that forgets a project confirms it with projects - 1.
 */
let projects = 0

/** Ann's project with one save on the vault. */
async function published(files: Record<string, string>): Promise<{ mine: EngineCopy; id: string }> {
  const address = `${cloud.env.VELLORAN_VAULT_URL}/project-${projects++}`
  const mine = await newProject(address)
  await mine.save('one', files)
  // The first token names no project, because the vault does not have this one yet. The --id hands
  // over the id that the local copy already carries, and the push then goes with a token made for
  // that id.
  await mine.online(await vaultToken(cloud, ann), 'repository', 'create', address, '--id', mine.id)
  await mine.online(await vaultToken(cloud, ann, mine.id), 'push')
  return { mine, id: mine.id }
}

/** The same, with a copy that Bob may read, or push from. */
async function shared(files: Record<string, string>, role: 'read' | 'write' = 'write'): Promise<Shared> {
  const { mine, id } = await published(files)
  // The role is given before the tokens are made, so that Bob's is made for somebody who may
  // already open the project. Tests that change his rights later make a new token for the same
  // reason.
  cloud.share(id, 'bob@example.com', role)
  const [annToken, bobToken] = [await vaultToken(cloud, ann, id), await vaultToken(cloud, bob, id)]
  const folder = tempFolder('clone')
  // There is no copy yet that could run the command, so it is started in an empty folder. The
  // address ends in the project's id here, not in the name it was published under.
  const cloned = await kelm(folder, ['clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy'], { token: bobToken })
  // A clone that failed would otherwise show up much later as a missing file; the error carries
  // what the command printed.
  if (cloned.status !== 0) throw new Error(cloned.out)
  return { mine, theirs: engineCopy(join(folder, 'copy')), id, annToken, bobToken }
}

test('saves travel to the vault and to another copy, and what both changed apart is merged there', async () => {
  const { mine, theirs, id, annToken, bobToken } = await shared({ 'a.txt': 'a', 'b/c.txt': 'c' })
  expect([theirs.names(), theirs.read('b/c.txt')]).toEqual([['a.txt', 'b'], 'c'])
  expect(readFileSync(join(theirs.root, '.quarn/id')).toString('hex')).toBe(id)
  await mine.save('mine', { 'a.txt': 'a2' })
  const sent = (await mine.online(annToken, 'push', '--fast-forward-merge')).out
  // Only the new text of a.txt has to travel: b/c.txt did not change since the first push, so one
  // fragment is announced and not two.
  expect(sent).toMatch(/^Remote latest revision is \w{64}\n1 revision\(s\) ahead of remote\nPushing 1 fragment\(s\)\n/)
  expect(sent).toMatch(/^Pushed revision 2 -> \w{64}$/m)

  const theirSave = await theirs.save('theirs', { 'b/c.txt': 'c2' })
  // Bob's save builds on revision 1 while the branch on the vault is at Ann's revision 2. Without
  // the flag the push is turned down; with it the vault joins the two saves into revision 3, which
  // both copies then have to fetch.
  expect((await theirs.online(bobToken, 'push')).out).toContain('not a fast-forward: the branch moved on')
  expect((await theirs.online(bobToken, 'push', '--fast-forward-merge')).out).toContain('fast-forward merged on server')
  expect((await theirs.online(bobToken, 'sync')).out).toContain('Synchronizing to revision 3')
  expect((await mine.online(annToken, 'sync')).out).toContain('Synchronizing to revision 3')
  for (const copy of [mine, theirs]) expect([copy.read('a.txt'), copy.read('b/c.txt')]).toEqual(['a2', 'c2'])
  // The merged save has two parents, and Bob's is the second: the first is the save that the
  // branch stood at when his arrived.
  expect(await mine.records('revisionHistoryEntry', 'history', '1')).toMatchObject([
    { revisionNumber: 3, parent: [expect.anything(), theirSave] },
  ])
  // With both sides at revision 3 a second sync and a push have nothing to do, and must say so
  // instead of making another save.
  expect((await mine.online(annToken, 'sync')).out).toContain('Already on branch main')
  expect((await mine.online(annToken, 'push')).out).toContain('already pushed and at remote latest')
  const [status] = recordsOf('repositoryStatusRevision', await mine.online(annToken, '--json', 'status'))
  expect(status).toMatchObject({ isLocalAhead: 0, remoteAvailable: 1, remoteAuthorized: 1, revisionRemoteNumber: 3 })
})

test('a copy of very many files has them all, and finds none of them changed', async () => {
  // The inner folder n % 70 already settles the outer one, since 70 is a multiple of 7: that makes
  // 70 folders, ten under each of the seven. A repeat count of 0 gives empty files, 36 in all. For
  // n = 90 the path is 6/20/90.txt and the text is empty; for n = 71 it is 1/1/71.txt with its
  // text 71 times over.
  const many = Array.from({ length: 3200 }, (_, n) => [
    `${n % 7}/${n % 70}/${n}.txt`,
    `text ${n % 3100}`.repeat(n % 90),
  ])
  // Beside the many small texts lies one of 5 MiB, in a folder that also has folders below it, and
  // one file at the top.
  const files = { ...Object.fromEntries(many), 'top.txt': 'top', '3/large.txt': 'large'.repeat(1024 * 1024) }
  const { theirs } = await shared(files)
  // Filtering for the paths that differ keeps a failure readable: it lists the wrong files instead
  // of printing thousands of texts.
  expect(Object.keys(files).filter(path => theirs.read(path) !== files[path])).toEqual([])
  // A scan right after the clone has to agree with what the clone noted about its files; any file
  // it took for changed would be counted here.
  expect((await theirs.run('stage', '.', '--scan')).out).toContain('0 files (')
  expect(readdirSync(join(theirs.root, '.quarn'))).not.toContain('ready')
})

test('a file changed on both sides is left to the person, or kept side by side by the vault', async () => {
  const { mine, theirs, annToken, bobToken } = await shared({ 'a.txt': '1' })
  await mine.save('mine', { 'a.txt': 'mine' })
  await mine.online(annToken, 'push')
  // Both sides changed the same file from the same text, so the vault cannot join them by itself.
  // The push is kept as a function because it is made twice, first under the usual rules and then
  // with the switch below.
  const save = await theirs.save('theirs', { 'a.txt': 'theirs' })
  const push = () => theirs.online(bobToken, 'push', '--fast-forward-merge')
  expect((await push()).out).toContain('fast-forward merge has conflicts')

  // For one push the vault is told to accept a save that is behind and to merge it after it has
  // answered.
  await cloud.switches({ pushes: { times: 1, whenBehind: 'later' }, landAfterMs: 0 })
  expect((await push()).out).toMatch(/^Accepted: merged onto the branch behind this answer\.\nPushed revision 2 -> /m)
  // The merge lands after the answer, so a single sync could come too early. It is repeated until
  // it brings revision 3.
  await expect.poll(async () => (await mine.online(annToken, 'sync')).out).toContain('Synchronizing to revision 3')
  expect(mine.read('a.txt')).toBe('mine')
  // The file keeps the text that was on the branch first, and the superposed list names where the
  // other one lies. The entry points back to Bob's save, and its path keeps the ending .txt, so
  // the second text can be opened like the first.
  const { paths } = JSON.parse(mine.read('.velloran/superposed')) as {
    paths: Record<string, { versions: { at: string }[] }>
  }
  expect(paths['a.txt']?.versions).toMatchObject([
    { save, at: expect.stringMatching(/^\.velloran\/versions\/a~.+\.txt$/) },
  ])
  expect(mine.read(paths['a.txt']!.versions[0]!.at)).toBe('theirs')
})

test.each([['sync'], ['sync', '--reset']])(
  '%s to a save of another branch brings nothing of it into this one',
  async (...how) => {
    const { mine, theirs, annToken, bobToken } = await shared({ 'a.txt': 'a' })
    await mine.run('branch', 'create', 'side')
    await mine.run('branch', 'switch', 'side')
    // The save of the side branch is made in this copy, so going to it later needs no token.
    const side = await mine.save('on the side', { 'b.txt': 'b' })
    await mine.online(annToken, 'push')
    await mine.run('branch', 'switch', 'main')
    await mine.run(...how, side)
    // The folder does show the other save, b.txt included. What must not happen is that main takes
    // it over, which the steps below find out.
    expect(mine.names()).toEqual(['a.txt', 'b.txt'])
    await mine.save('after a look', { 'c.txt': 'c' })
    await mine.online(annToken, 'push')
    // Both the current state and main itself are sent, so anything that had slipped into main
    // would reach Bob. His copy still has a.txt alone: neither b.txt nor the c.txt that was saved
    // during the look.
    await mine.online(annToken, 'branch', 'push', 'main')
    await theirs.online(bobToken, 'sync')
    expect(theirs.names()).toEqual(['a.txt'])
  },
)

test('what is not here is named offline, and fetched by an online run', async () => {
  const { mine, theirs, annToken, bobToken } = await shared({ 'a.txt': 'first' })
  await mine.save('two', { 'a.txt': 'second', 'late.txt': 'late' })
  await mine.online(annToken, 'push')
  const output = join(tempFolder('out'), 'file')
  // Bob cloned before revision 2 was made, so his store has neither that save nor late.txt. The
  // same words are run twice, offline and online, to show that only the token makes the
  // difference.
  const write = ['file', 'write', '--path', 'late.txt', '--revision', '2', '--output', output]
  expect((await theirs.run(...write)).out).toMatch(/\[Error\] Address not found: /)
  expect((await theirs.online(bobToken, ...write)).status).toBe(0)
  expect(readFileSync(output, 'utf8')).toBe('late')
  // Looking at a newer save moves nothing.
  expect(theirs.read('a.txt')).toBe('first')
  // Five entries are asked for and two lines come, since the vault has two saves; Bob's own
  // history would still have one.
  expect((await theirs.online(bobToken, '--remote', 'history', '5')).out.split('\n')).toHaveLength(2)
})

/** A way to the cloud that breaks once this many bytes have gone through. */
async function breakingLine(bytes: number): Promise<string> {
  // The count belongs to the server and not to one connection. Once it is used up, a new
  // connection is cut at its first bytes too, so trying again does not help the run.
  let left = bytes
  const server = createServer(near => {
    const far = connect(Number(new URL(cloud.origin).port), '127.0.0.1')
    // A socket that emits an error without a listener throws, which would end the test run. Broken
    // connections are wanted here, so the errors are swallowed on both ends.
    for (const socket of [near, far]) socket.on('error', () => undefined)
    // Only what goes towards the cloud is counted. The chunk that takes the count below zero is
    // not handed on, so the cloud gets at most the given number of bytes.
    near.on('data', (chunk: Buffer) => {
      left -= chunk.length
      if (left < 0) for (const socket of [near, far]) socket.destroy()
      else far.write(chunk)
    })
    // Answers flow back uncounted, so the line breaks through what a push sends and not through
    // what it hears.
    far.pipe(near)
  })
  // Port 0 lets the system pick a free one, which is read back below for the address. Through
  // unref the server does not keep the process alive, so nobody has to close it.
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')
  return `velloran://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** As a disk rots: one letter of what a statement finds, or of the index that leads there, becomes another. */
const DAMAGES: [what: string, (store: Store) => void][] = [
  ['a folder’s list', store => rot(store, 'list', 'entries', 'plans')],
  ['a save', store => rot(store, 'save', 'record', 'files')],
  ['a save’s number', store => rot(store, 'save', 'record', '1,"parents"')],
  ['a text', store => rot(store, 'piece', 'bytes', 'the plans')],
  ['a slice of a film', store => rot(store, 'slice', 'bytes')],
  ['the index of the lists', store => rotIndex(store, 'list')],
  ['the index of the texts', store => rotIndex(store, 'piece')],
]

/**
 * Changes one byte in each row that has the word, or in the middle of each row when no word is
 * given, and leaves the key as it was, so that key and content no longer agree.
 */
function rot({ database }: Store, table: string, column: string, word?: string): void {
  const key = table === 'save' ? 'id' : 'hash'
  // The cast makes a text column come back as bytes as well, so that one way of changing them
  // serves all the tables.
  const rows = database.prepare(`select ${key} as row, cast(${column} as blob) as bytes from ${table}`).all()
  // The filter does two things at once: it changes the bytes in place and keeps only the rows
  // where the word was found. Turning the lowest bit gives a neighbouring character and keeps the
  // length: plans becomes qlans, and the save number 1 becomes 0, which still reads as a number.
  const changed = (rows as { row: string; bytes: Buffer }[]).filter(({ bytes }) => {
    const at = word === undefined ? bytes.length >> 1 : bytes.indexOf(word)
    if (at >= 0) bytes[at] = bytes[at]! ^ 1
    return at >= 0
  })
  // Damage that hits nothing would let the test pass without testing anything, for example after
  // the stored form of a list had changed.
  expect(changed.length).toBeGreaterThan(0)
  for (const { row, bytes } of changed)
    database.prepare(`update ${table} set ${column} = ? where ${key} = ?`).run(bytes, row)
}

/** Every hash that the index has is another one: what the table holds is found no more. */
function rotIndex({ file, database }: Store, table: string): void {
  // Recent changes may still lie in the write-ahead log. They are moved into the main file and the
  // log is emptied, so that the bytes read below are complete and no older page is laid over the
  // damaged one.
  database.pragma('wal_checkpoint(truncate)')
  // SQLite gives this name to the index it makes by itself for a key, and notes in its schema on
  // which page the index starts.
  const [{ rootpage }] = database
    .prepare(`select rootpage from sqlite_schema where name = 'sqlite_autoindex_${table}_1'`)
    .all() as [{ rootpage: number }]
  const bytes = readFileSync(file)
  // Pages count from 1 and have 8192 bytes here, so page 5 covers the bytes 32768 to 40959. The
  // slice shares its memory with the whole file, and so writing into it changes what is written
  // back at the end.
  const page = bytes.subarray((rootpage - 1) * 8192, rootpage * 8192)
  // In latin1 each byte is one character, so the place of a match in the text is also its place in
  // the page.
  const hashes = [...page.toString('latin1').matchAll(/[0-9a-f]{64}/g)]
  expect(hashes.length).toBeGreaterThan(0)
  // The last of the 64 digits is overwritten. The digits before it stay, and with them the order
  // of the entries, so the index still looks sound while a search for the true hash misses.
  for (const { index } of hashes) page.write('e', index + 63)
  writeFileSync(file, bytes)
}

// Two places and seven kinds of damage make fourteen runs, each with a project of its own.
describe.each(['a copy', 'the vault'])('on the disk of %s', where => {
  test.each(DAMAGES)('%s rots, and nobody’s folder changes', async (_, damage) => {
    // About 4.7 million characters that do not repeat, long enough to be stored in slices, which
    // the damage to a slice has to find.
    const film = Array.from({ length: 400_000 }, (_, at) => `film ${at}`).join(' ')
    // The words that the damages look for come from here: the folder d lists a file called
    // plans.txt, whose text is the plans.
    const files = { 'd/plans.txt': 'the plans', 'd/notes.txt': 'notes', 'film.bin': film, 'a.txt': 'a' }
    const { mine, theirs, id, annToken, bobToken } = await shared(files)
    const file = where === 'a copy' ? join(theirs.root, '.quarn/store.db') : join(cloud.data, 'vault', `${id}.db`)
    // The cloud is down while the file is changed and starts again afterwards, so it neither holds
    // the database open during the damage nor answers from what it had in memory.
    await cloud.kill()
    const store = openStore(file)
    damage(store)
    closeStore(store)
    await cloud.start()
    // Each run is a process of its own: one that goes on has lists at hand.
    const run = (root: string, ...words: string[]) => kelm(root, words, { token: bobToken, env: {} })
    const folder = tempFolder('late')
    const clone = async (name: string) => {
      await run(folder, 'clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, name)
      return engineCopy(join(folder, name))
    }
    const edits = { 'd/notes.txt': 'more notes', 'b.txt': 'b' }
    // The copy that was there before the damage and one cloned after it make the same edits, so
    // their pushes can meet on the vault without a clash.
    for (const copy of [theirs, await clone('early')]) {
      copy.write(edits)
      await run(copy.root, 'stage', ...Object.keys(edits))
      // The outcome of these commands is left open: on a damaged store a run may fail. What counts
      // is that no folder ends up with wrong or missing files.
      for (const words of [['commit', 'more'], ['push', '--fast-forward-merge'], ['sync']])
        await run(copy.root, ...words)
    }
    // Ann's store was not damaged in either case. Her push comes before the last round, in which a
    // fresh clone has to be complete as well.
    await mine.online(annToken, 'push')
    for (const copy of [mine, theirs, await clone('late')]) {
      await run(copy.root, 'sync')
      // The edits come second, so for d/notes.txt the new text is the expected one.
      const texts = Object.entries({ ...files, ...edits })
      expect(texts.filter(([path, text]) => copy.read(path) !== text)).toEqual([])
      // The comparison of texts would not notice a file too many, so the names at the top and in d
      // are checked too.
      expect([copy.names(), copy.names('d')]).toEqual([
        ['a.txt', 'b.txt', 'd', 'film.bin'],
        ['notes.txt', 'plans.txt'],
      ])
    }
  })
})

test('content that the disk has damaged comes anew from the vault', async () => {
  const { theirs, bobToken } = await shared({ 'a.txt': 'first' })
  const store = openStore(join(theirs.root, '.quarn/store.db'))
  // Each stored text is replaced by one of the same length while its hash stays, so only a check
  // of the content against the hash can tell.
  store.database.prepare('update piece set bytes = ?').run(Buffer.from('furst'))
  closeStore(store)
  // A null deletes the file, so the reset has to take the text from the store. Offline it must
  // report the content as not found and not write the damaged one; online it fetches it.
  theirs.write({ 'a.txt': null })
  expect((await theirs.run('reset', 'a.txt')).out).toMatch(/^\[Error\] Address not found: \w{64}-/)
  expect((await theirs.online(bobToken, 'reset', 'a.txt')).status).toBe(0)
  expect(theirs.read('a.txt')).toBe('first')
})

test('a history with damaged content is published, with what the working files still hold', async () => {
  const address = `${cloud.env.VELLORAN_VAULT_URL}/damaged`
  const mine = await newProject(address)
  // The first text of a.txt is soon to exist in the store alone, because the next save replaces it
  // in the folder. The large file stays in the folder unchanged.
  await mine.save('one', { 'a.txt': 'first', 'large.bin': 'x'.repeat(5_000_000) })
  await mine.save('two', { 'a.txt': 'second' })
  await mine.save('three', { 'b.txt': 'b' })
  const store = openStore(join(mine.root, '.quarn/store.db'))
  // Contents longer than one byte are overwritten with zeros of equal length, which spares the
  // text b. Nothing has been sent yet, so the vault cannot help out: what the push needs of a.txt
  // and large.bin can only come from the working files.
  for (const table of ['piece', 'slice'])
    store.database.prepare(`update ${table} set bytes = zeroblob(length(bytes)) where length(bytes) > 1`).run()
  closeStore(store)
  await mine.online(await vaultToken(cloud, ann), 'repository', 'create', address, '--id', mine.id)
  const token = await vaultToken(cloud, ann, mine.id)
  expect((await mine.online(token, 'push')).out).toMatch(/^Pushed revision 3 -> /m)
  const folder = tempFolder('clone')
  expect((await kelm(folder, ['clone', address, 'copy'], { token })).status).toBe(0)
  const copy = engineCopy(join(folder, 'copy'))
  // The newest save arrives whole although the first text of a.txt is lost for good.
  expect([copy.read('a.txt'), copy.read('large.bin').length]).toEqual(['second', 5_000_000])
})

test('a move that fails puts back files that lay there before their copy was made', async () => {
  const { mine, id, annToken } = await shared({ 'a.txt': 'a', 'b.txt': 'b' })
  await mine.run('branch', 'create', 'other')
  await mine.run('branch', 'switch', 'other')
  // The other branch deletes a.txt, changes b.txt and has a file called way, so a switch to it
  // touches all three.
  await mine.save('two', { 'a.txt': null, 'b.txt': 'b2', way: 'a file' })
  await mine.online(annToken, 'push')
  const copy = engineCopy(join(tempFolder('before'), 'copy'))
  await kelm(dirname(copy.root), ['clone', '--bare', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy'], {
    token: annToken,
  })
  // The files have the same texts as the save on main, but were put there by hand and not by the
  // engine. The ignored file makes way a folder that is not empty and that the branch's file
  // cannot replace.
  copy.write({ 'a.txt': 'a', 'b.txt': 'b', '.quarnignore': 'own.txt', 'way/own.txt': 'in the way' })
  await copy.online(annToken, 'sync', '@LATEST', '--reset')
  expect((await copy.online(annToken, 'branch', 'switch', 'other')).out).toContain('way is a folder with files')
  // The switch had a deletion and a change to make beside the blocked path. Both files must be as
  // before, and not be left half way to the other branch.
  expect([copy.read('a.txt'), copy.read('b.txt')]).toEqual(['a', 'b'])
})

test('a push that broke off sends only the rest when it is made again', async () => {
  const { mine, annToken } = await shared({ 'a.txt': 'a' })
  // Six files of random bytes make 54 million in all; being random, they can hardly be packed
  // smaller or share content.
  for (const name of ['1', '2', '3', '4', '5', '6']) writeFileSync(join(mine.root, name), randomBytes(9_000_000))
  await mine.save('large')
  const config = join(mine.root, '.quarn/config.toml')
  const straight = readFileSync(config, 'utf8')
  // The copy is pointed at the breaking line by its config alone, and the old text is put back
  // before the second push. After 40 million bytes at most four of the files have passed whole.
  writeFileSync(config, `remote_url = "${await breakingLine(40_000_000)}"\n`)
  expect((await mine.online(annToken, 'push')).out).toContain('Disconnected')
  writeFileSync(config, straight)
  const rest = (await mine.online(annToken, 'push')).out
  // At least two files are still to be sent, since four times nine million is all that fits. Five
  // at the most shows that what arrived the first time was kept.
  expect(rest).toMatch(/^Pushing [2-5] fragment\(s\)$/m)
  expect(rest).toMatch(/^Pushed revision 2 -> /m)
})

/** A way to the cloud that hands on only the first half of each answer, as if that were all. */
async function halvingLine(): Promise<string> {
  const server = createHttpServer((near, answer) => {
    // The request is handed on with its own method and headers, the token among them, so the cloud
    // answers as it would without this server in between.
    const far = request(cloud.origin + near.url, { method: near.method, headers: near.headers }, async reply => {
      // Answers under this path pass whole, so the run fails at the shortened answers and not at
      // the proof.
      if (near.url!.startsWith(PROOF_PATH)) return reply.pipe(answer.writeHead(200, reply.headers))
      const chunks: Buffer[] = []
      for await (const chunk of reply as AsyncIterable<Buffer>) chunks.push(chunk)
      const whole = Buffer.concat(chunks)
      // The cut falls between two frames and the reply is closed in the usual way, without the
      // length of the full one. To the client nothing looks broken; only the closing frame is
      // missing, and that is what askVault has to notice.
      answer.writeHead(reply.statusCode ?? 0).end(whole.subarray(0, lastFrameBefore(whole, whole.length / 2)))
    })
    near.pipe(far)
  })
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')
  return `velloran://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** Where the last frame ends that is whole before this place: each begins with the lengths of its two parts. */
function lastFrameBefore(bytes: Buffer, place: number): number {
  // Steps from frame to frame: eight bytes hold the two lengths, then come the parts. With frames
  // of 18 and 58 bytes the whole is 76 and the place 38; the first ends at 18, the second at 76,
  // so 18 is returned. If already the first frame goes past the place, the result is 0. The bytes
  // must begin with a frame, because the lengths are read without a check.
  for (let at = 0; ; ) {
    const next = at + 8 + bytes.readUInt32LE(at) + bytes.readUInt32LE(at + 4)
    if (next > place) return at
    at = next
  }
}

test('half an answer of the vault counts as none, and the copy is completed later', async () => {
  const { mine, id, annToken } = await shared({ 'a.txt': 'a' })
  // Each save brings a folder of its own, so a copy that got only a part of the answer would lack
  // some of them.
  for (const text of ['b', 'c', 'd']) await mine.save(text, { [`${text}/${text}.txt`]: text })
  await mine.online(annToken, 'push')
  const folder = tempFolder('clone')
  const cloned = await kelm(folder, ['clone', `${await halvingLine()}/${id}`, 'copy'], { token: annToken })
  expect([cloned.status, cloned.out]).toEqual([1, expect.stringContaining('Disconnected')])
  const copy = engineCopy(join(folder, 'copy'))
  // The failed clone leaves a folder that works as a copy, on the right branch, and can be
  // completed without cloning again.
  expect((await copy.run('status')).out).toMatch(/^On branch main$/m)
  // The copy still goes through the halving line, the address it was cloned from, so this sync
  // fails like the clone did. Only the new config leads it straight to the vault.
  expect((await copy.online(annToken, 'sync')).out).toContain('Disconnected')
  writeFileSync(join(copy.root, '.quarn/config.toml'), `remote_url = "${cloud.env.VELLORAN_VAULT_URL}"\n`)
  expect((await copy.online(annToken, 'sync', '@LATEST', '--reset')).status).toBe(0)
  expect(copy.names()).toEqual(['a.txt', 'b', 'c', 'd'])
})

test('a copy made at an older save has the vault’s other branches only once it asks for them', async () => {
  const { mine, id, annToken } = await shared({ 'a.txt': 'a' })
  await mine.run('branch', 'create', 'side')
  await mine.run('branch', 'switch', 'side')
  const side = await mine.save('on the side', { 'b.txt': 'b' })
  await mine.online(annToken, 'push')
  const folder = tempFolder('clone')
  const address = `${cloud.env.VELLORAN_VAULT_URL}/${id}`
  // The clone is made at a save of the side branch, so that is the branch it starts on, and main
  // is not known to it.
  await kelm(folder, ['clone', address, 'copy', '--revision', side], { token: annToken })
  const copy = engineCopy(join(folder, 'copy'))
  expect((await copy.run('status')).out).toContain(`On branch side revision 2 -> ${side}`)
  // Offline the name main means nothing to this copy. The online run learns of the branch and
  // switches to it, and b.txt, which only the side has, is gone from the folder.
  expect((await copy.run('branch', 'switch', 'main')).out).toContain('Invalid branch main')
  expect((await copy.online(annToken, 'branch', 'switch', 'main')).status).toBe(0)
  expect(copy.names()).toEqual(['a.txt'])
})

test.each([
  ['a reader pushes', 'read', {}, 'Failed to store fragments, remote error: Not authorized to access repository'],
  [
    'the vault refuses',
    'write',
    { pushes: { times: 1, refuse: 'main is protected on this project' } },
    'main is protected',
  ],
  ['the token is stale', 'write', { staleTokens: { times: 1, changed: true, retryAfterS: 3 } }, '"retry_after": 3'],
] as const)('when %s, the words say so and nothing changes here', async (_, role, switches, words) => {
  const { theirs, bobToken } = await shared({ 'a.txt': '1' }, role)
  await theirs.save('two', { 'a.txt': '2' })
  // Taken after the save and before the push, so that the same text afterwards proves that the
  // refused push moved neither the branch nor a file.
  const before = (await theirs.run('status')).out
  // The switches count down with use: one push or one stale token is refused. For the reader they
  // are empty, as the role alone brings the refusal. A wait of 3 seconds has to come out as
  // retry_after in the words.
  await cloud.switches(switches)
  const { status, out } = await theirs.online(bobToken, 'push', '--fast-forward-merge')
  expect(status).not.toBe(0)
  expect(out).toContain(words)
  expect((await theirs.run('status')).out).toBe(before)
})

test('a branch that began on one which somebody else made under the same name can be sent', async () => {
  const { mine, theirs, annToken, bobToken } = await shared({ 'a.txt': 'a', 'b.txt': 'b' })
  const begin = async (copy: EngineCopy, name: string) => {
    await copy.run('branch', 'create', name)
    await copy.run('branch', 'switch', name)
  }
  // Both make a branch called draft from the same save of main, but only Ann's is on the vault
  // when Bob begins his. His branch more then starts from his own draft.
  await begin(mine, 'draft')
  await mine.save('mine', { 'a.txt': 'a2' })
  await mine.online(annToken, 'push')
  await begin(theirs, 'draft')
  await theirs.save('theirs', { 'b.txt': 'b2' })
  await begin(theirs, 'more')
  await theirs.save('more', { 'b.txt': 'b3' })
  // Bob is on more by now, so draft is pushed by name. The vault merges it with Ann's, which
  // changes different files.
  const first = await theirs.online(bobToken, 'branch', 'push', 'draft', '--fast-forward-merge')
  expect(first.out).toContain('fast-forward merged on server')
  // The branch more starts at Bob's own save of draft and not at the merged one the vault now has,
  // and it must be accepted all the same. The output is passed along so that a failure shows it.
  const { status, out } = await theirs.online(bobToken, 'push', '--fast-forward-merge')
  expect(status, out).toBe(0)
})

test('a project that is gone is said to be gone, with a token and without one', async () => {
  // This project has an address on the vault but was never created there, which has to sound
  // different from one that was deleted.
  const never = await newProject(`${cloud.env.VELLORAN_VAULT_URL}/never`)
  expect((await never.online('', 'sync')).out).toContain('(this project is not in the cloud)')
  const { mine, id, annToken } = await shared({ 'a.txt': 'a' })
  // Forgetting wants the name of the project as a confirmation: it is the one that shared has just
  // published, so the counter less one.
  await fetch(`${cloud.env.VELLORAN_HUB_ORIGIN}/usage/forget`, {
    method: 'POST',
    headers: { authorization: `Bearer ${await vaultToken(cloud, ann)}`, 'content-type': 'application/json' },
    body: JSON.stringify({ repository: id, confirm: `project-${projects - 1}` }),
  })
  for (const token of [annToken, '']) {
    const { status, out } = await mine.online(token, 'sync')
    expect([status, out]).toEqual([1, expect.stringContaining('(this project was deleted from the cloud)')])
  }
  // Deleting the project on the cloud takes nothing from the copy, which still reports its own
  // branch and revision.
  expect((await mine.online(annToken, 'status')).out).toContain('On branch main revision 1')
})

test('a vault out of reach leaves a status its own lines, and fails a sync', async () => {
  // Nothing is meant to listen at this port, so connections are refused there. The local part of
  // the status has to come out regardless, with the vault marked as not available.
  const copy = await newProject('velloran://127.0.0.1:9/nobody')
  await copy.save('one', { 'a.txt': 'a' })
  const [status] = recordsOf('repositoryStatusRevision', await copy.online('x', '--json', 'status'))
  expect(status).toMatchObject({ revisionNumber: 1, remoteAvailable: 0 })
  expect((await copy.online('x', 'sync')).out).toContain('Disconnected')
  // What needs nothing of the vault works without it.
  expect((await copy.online('x', 'stage', '.', '--scan')).status).toBe(0)
  // With this flag the sync makes do with the local history and says so, where the plain sync
  // above fails.
  expect((await copy.online('x', 'sync', '--forward-changes')).out).toBe(
    'could not read remote revision: synchronizing against local history only\nAlready on branch main',
  )
})

test('a long run goes on with the successor of its token', async () => {
  const { mine, annToken } = await shared({ 'a.txt': 'a' })
  // The middle part says that the token ended one second after the start of 1970, so endsSoon
  // holds for it. The third part is 32 random bytes, which give the file name.
  const ended = `e30.${Buffer.from(JSON.stringify({ exp: 1 })).toString('base64url')}.${randomBytes(32).toString('base64url')}`
  // The same rule as in successorOf: the first 16 bytes of the third part, written as 32
  // hexadecimal digits. If the two drift apart, the successor is not found.
  const name = Buffer.from(ended.split('.')[2]!, 'base64url').subarray(0, 16).toString('hex')
  const folder = tempFolder('token-next')
  writeFileSync(join(folder, name), annToken)
  const env = { VELLORAN_VAULT_JWT_NEXT: folder }
  // The same ended token is used twice. With the folder named in the environment the run reads
  // Ann's good token from it; without it the ended one is sent and refused.
  expect((await kelm(mine.root, ['sync'], { token: ended, env })).out).toContain('Already on branch main')
  expect((await kelm(mine.root, ['sync'], { token: ended, env: {} })).out).toMatch(/Not authenticated|token_stale/)
})

test('a partial copy keeps to the never-share list, and deletes nothing that it does not hold', async () => {
  const { id } = await published({ 'docs/a.md': 'a', 'src/a.c': 'a', '.quarnignore': 'diary/\n' })
  const folder = tempFolder('partial')
  // The first pattern leaves out everything and the second takes docs back in, so src is not
  // fetched.
  writeFileSync(join(folder, 'view'), '**\n!/docs/\n')
  const clone = ['clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy', '--view', 'view']
  await kelm(folder, clone, { token: await vaultToken(cloud, ann, id) })
  const copy = engineCopy(join(folder, 'copy'))
  // One file may be saved and the other falls under the diary rule. That rule has to hold although
  // the view does not name the list it stands in.
  copy.write({ 'docs/b.md': 'b', 'docs/diary/today.md': 'secret' })
  await copy.run('stage', '.', '--scan')
  // The first four lines of the status are its heading. What follows must name the new file alone:
  // not the diary, and not src/a.c as deleted just because the view leaves it out.
  expect((await copy.run('status')).out.split('\n').slice(4)).toEqual(['A docs/b.md'])
  await copy.run('commit', 'b')
  // A view written by hand takes in what is not here yet, and was not deleted.
  writeFileSync(join(copy.root, '.quarn/view'), '**\n!/docs/\n!/src/\n')
  // The wider view now includes src/a.c, which is not on the disk. It must not count as a
  // deletion, or the next save would remove it for everybody; the sync fetches it instead.
  expect((await copy.run('diff')).out).toBe('')
  await copy.online(await vaultToken(cloud, ann, id), 'sync')
  expect([copy.read('src/a.c'), (await copy.run('diff')).out]).toEqual(['a', ''])
})

test('a new copy gets only the linked project where this one had files of its own', async () => {
  const library = await published({ 'a.c': 'theirs' })
  const { mine, theirs, id } = await shared({ 'a.txt': 'a', 'lib/a.c': 'ours', 'lib/b.c': 'ours' })
  // The list at the end adds the linked project, so that one token opens both.
  const both = await vaultToken(cloud, ann, id, [library.id])
  mine.write({ 'lib/a.c': null })
  expect((await mine.online(both, 'link', 'add', 'lib', library.id, '/')).status).toBe(0)
  expect((await mine.run('commit', 'linked')).status).toBe(0)
  expect((await mine.online(both, 'push')).status).toBe(0)
  // In the copy where the link was made, b.c stays on the disk beside the file of the library. It
  // is no longer part of the project, as the clone below shows.
  expect([mine.names('lib'), mine.read('lib/a.c')]).toEqual([['a.c', 'b.c'], 'theirs'])
  const folder = tempFolder('new')
  const token = await vaultToken(cloud, ann, id, [library.id])
  const cloned = await kelm(folder, ['clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy'], { token })
  expect([cloned.status, engineCopy(join(folder, 'copy')).names('lib')]).toEqual([0, ['a.c']])
  // A copy that was made without files gets it with them.
  writeFileSync(join(folder, 'nothing'), '**\n')
  // An empty view leaves out nothing, while the other one leaves out everything.
  writeFileSync(join(folder, 'all'), '')
  const clone = ['clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'bare', '--view', 'nothing']
  expect((await kelm(folder, clone, { token })).status).toBe(0)
  const bare = engineCopy(join(folder, 'bare'))
  expect([bare.names(), (await bare.online(token, 'sync', '--view', join(folder, 'all'))).status]).toEqual([[], 0])
  expect([bare.names('lib'), bare.read('lib/a.c')]).toEqual([['a.c'], 'theirs'])
  // What a narrower view leaves on disk gives way to what is new by the time it comes back into view.
  writeFileSync(join(bare.root, '.quarn/view'), '/lib/\n')
  await library.mine.save('newer', { 'a.c': 'newer' })
  await library.mine.online(await vaultToken(cloud, ann, library.id), 'push')
  // With lib out of view the sync leaves the file there as it was, although the library has moved
  // on. Only the wider view below brings the new text.
  expect([(await bare.online(token, 'sync')).status, bare.read('lib/a.c')]).toEqual([0, 'theirs'])
  expect((await bare.online(token, 'sync', '--view', join(folder, 'all'))).status).toBe(0)
  expect([bare.names('lib'), bare.read('lib/a.c')]).toEqual([['a.c'], 'newer'])
  // Also a folder that is only brought to the newest save, as for an action's runs, has none of the old files.
  const run = engineCopy(join(folder, 'run'))
  // The first two words are the command and the address; the rest is replaced to clone revision 1,
  // from before the link, where lib still has the project's own files.
  expect((await kelm(folder, [...clone.slice(0, 2), 'run', '--revision', '1'], { token })).status).toBe(0)
  expect([run.read('lib/a.c'), (await run.online(token, 'sync', '--reset')).status]).toEqual(['ours', 0])
  expect([run.names('lib'), run.read('lib/a.c')]).toEqual([['a.c'], 'newer'])
  // Who may not open the other project has nothing there any more.
  expect((await theirs.online(await vaultToken(cloud, bob, id), 'sync')).out).toContain('lib is locked')
  // Bob's copy had files in lib from before the link. They are gone, and nothing of the library
  // takes their place.
  expect(theirs.names()).toEqual(['a.txt'])
})

test.each(['', 'a.txt'])(
  'a merge keeps the link of the other side, and nothing else in its folder; with a clash: "%s"',
  async clash => {
    const library = await published({ 'a.c': 'theirs' })
    cloud.share(library.id, 'bob@example.com', 'read')
    const { mine, theirs, id } = await shared({ 'a.txt': 'a', 'lib/b.c': 'ours' })
    const both = await vaultToken(cloud, ann, id, [library.id])
    await mine.online(both, 'link', 'add', 'lib', library.id, '/')
    // The link and the change to a.txt go into one save, so in the second case it clashes with
    // Bob's change to the same file.
    await mine.save('linked', { 'a.txt': 'a2' })
    expect((await mine.online(both, 'push')).status).toBe(0)

    // Without a clash the empty name falls back to b.txt, a file that only Bob has. His edits in
    // lib are made without knowing of the link.
    await theirs.save('theirs', { 'lib/b.c': 'edited', 'lib/c.c': 'new', [clash || 'b.txt']: 'b' })
    const his = await vaultToken(cloud, bob, id)
    expect((await theirs.online(his, 'sync')).out).toContain(clash ? 'in conflict' : 'Synchronizing')
    if (clash) {
      theirs.write({ [clash]: 'both' })
      // Staging the file again after it was edited settles the conflict, and the save then
      // finishes the merge.
      await theirs.run('unstage', clash)
      await theirs.run('stage', clash)
      await theirs.save('settled')
    }
    expect((await theirs.online(his, 'sync')).status).toBe(0)
    // On Bob's disk his edited files stay beside the one from the library.
    expect([theirs.names('lib'), theirs.read('lib/b.c')]).toEqual([['a.c', 'b.c', 'c.c'], 'edited'])
    expect((await theirs.online(his, 'push')).status).toBe(0)
    expect((await mine.online(await vaultToken(cloud, ann, id, [library.id]), 'sync')).status).toBe(0)
    // Ann has the library's file and her own old b.c, but no c.c: what Bob had added in the linked
    // folder did not come along with the merge.
    expect(mine.names('lib')).toEqual(['a.c', 'b.c'])
  },
)

test.each(['before', 'after'])(
  'what somebody sent into a folder stays on their disk although another project fills it: sent %s the link',
  async order => {
    const library = await published({ 'a.c': 'theirs', 'b.c': 'theirs' })
    cloud.share(library.id, 'bob@example.com', 'read')
    const { mine, theirs, id } = await shared({ 'a.txt': 'a', 'lib/b.c': 'ours', 'lib/old.c': 'ours' })
    const both = await vaultToken(cloud, ann, id, [library.id])
    // The flag lets whoever sends second be merged, since the two saves both start from revision
    // 1.
    const send = async (copy: EngineCopy, token: string) =>
      expect((await copy.online(token, 'push', '--fast-forward-merge')).status).toBe(0)
    // The whole folder is deleted and the deletion staged before the link is made, so old.c and
    // b.c are gone from Ann's side.
    mine.write({ lib: null })
    await mine.run('stage', '.', '--scan')
    await mine.online(both, 'link', 'add', 'lib', library.id, '/')
    await mine.run('commit', 'linked')
    await theirs.save('theirs', { 'lib/b.c': 'edited', 'lib/c.c': 'new' })
    if (order === 'after') await send(mine, both)
    await send(theirs, await vaultToken(cloud, bob, id))
    if (order === 'before') await send(mine, both)
    expect((await theirs.online(await vaultToken(cloud, bob, id), 'sync')).status).toBe(0)
    // The old.c that Bob had not touched goes away and a.c comes from the library. His edited b.c
    // wins over the library's file of the same name, whichever of the two was sent first.
    expect([theirs.names('lib'), theirs.read('lib/b.c')]).toEqual([['a.c', 'b.c', 'c.c'], 'edited'])
    const unsavable = [
      { path: 'lib/b.c', why: 'filled' },
      { path: 'lib/c.c', why: 'filled' },
    ]
    // The kept files are reported, so that Bob learns they will not be saved while another project
    // fills the folder.
    expect(await theirs.records('fileUnsavable', 'diff')).toEqual(unsavable)
  },
)

test('a linked project fills its folder for those who may open it, and is locked for others', async () => {
  const library = await published({ 'lib/a.c': 'a', top: 't' })
  const { mine, theirs, id } = await shared({ 'a.txt': 'a', 'vendor/lib/old.c': 'moved to the library' })
  const both = await vaultToken(cloud, ann, id, [library.id])
  mine.write({ 'vendor/lib': null })
  await mine.run('stage', 'vendor/lib', '--scan')
  // Only the folder /lib of the library is linked, so its files lie directly in vendor/lib and the
  // file top is not brought along.
  expect((await mine.online(both, 'link', 'add', 'vendor/lib', library.id, '/lib')).status).toBe(0)
  expect(mine.read('vendor/lib/a.c')).toBe('a')
  const nowhere = await mine.online(both, 'link', 'add', 'vendor/none', library.id, '/none')
  expect(nowhere.out).toBe('[Error] the linked project has no folder /none')
  mine.write({ 'vendor/lib/own.txt': 'never a change of this project' })
  // The one deletion is the old.c from before. The new own.txt is in none of the counts and is
  // named in a line of its own.
  expect((await mine.run('stage', '.', '--scan')).out).toBe(
    'left out, since another project fills its folder: vendor/lib/own.txt\n2 files (0 modified, 1 added, 1 deleted, 0 moved)',
  )
  await mine.run('commit', 'linked')
  expect(await mine.records('fileUnsavable', 'diff')).toEqual([{ path: 'vendor/lib/own.txt', why: 'filled' }])
  // The vault gives a token for the links that it knows, and this one it has still to learn of.
  const early = await vaultToken(cloud, ann, id)
  expect((await mine.online(early, 'sync')).out).not.toContain('locked')
  expect(recordsOf('linkListEntry', await mine.online(early, '--json', 'link', 'list'))).toMatchObject([{ flags: 0 }])
  expect((await mine.online(both, 'push')).status).toBe(0)

  // Missing access to the linked project does not fail the sync; the rest of the project still
  // arrives.
  const locked = await theirs.online(await vaultToken(cloud, bob, id), 'sync')
  expect([locked.status, locked.out]).toEqual([
    0,
    expect.stringContaining('vendor/lib is locked: no access to its project'),
  ])
  // A locked link has the highest of 32 bits set. It is written as a power because 1 << 31 is
  // negative in JavaScript.
  expect(await theirs.records('linkListEntry', 'link', 'list')).toMatchObject([
    { link_path: 'vendor/lib', flags: 2 ** 31 },
  ])
  // The locked folder is empty on Bob's disk, and that must not look like a deletion that he could
  // save.
  expect(await theirs.records('fileDiff', 'diff')).toEqual([])
  cloud.share(library.id, 'bob@example.com', 'read')
  const opened = await vaultToken(cloud, bob, id)
  expect(recordsOf('linkListEntry', await theirs.online(opened, '--json', 'link', 'list'))).toMatchObject([
    { flags: 0 },
  ])
  // Access alone does not fill the folder; the reset with the new token fetches its files.
  expect((await theirs.online(opened, 'reset', 'vendor/lib')).status).toBe(0)
  expect(theirs.names('vendor/lib')).toEqual(['a.c'])

  await mine.online(both, 'link', 'remove', 'vendor/lib')
  // Removing the link takes away the files of the library and leaves the one that Ann wrote there
  // herself.
  expect(mine.names('vendor/lib')).toEqual(['own.txt'])
})

test("a folder that another project fills is the project's own again on a branch that has it so", async () => {
  // Each kind of meeting is in these two lists: a file equal on both sides, one that differs, one
  // that only the library has, and d, which is a file there and a folder here.
  const library = await published({ 'same.c': 'same', 'b.c': 'theirs', 'only.c': 'theirs', d: 'a file there' })
  const { mine, id } = await shared({ 'a.txt': 'a', 'lib/same.c': 'same', 'lib/b.c': 'ours', 'lib/d/in.c': 'ours' })
  const both = await vaultToken(cloud, ann, id, [library.id])
  // Made before the link, so this branch keeps lib as part of the project itself.
  await mine.run('branch', 'create', 'before')
  mine.write({ lib: null })
  await mine.run('stage', '.', '--scan')
  await mine.online(both, 'link', 'add', 'lib', library.id, '/')
  await mine.run('commit', 'linked')
  const lib = () => [mine.names('lib'), mine.read('lib/b.c')]
  expect(lib()).toEqual([['b.c', 'd', 'only.c', 'same.c'], 'theirs'])
  expect((await mine.run('branch', 'switch', 'before')).out).toContain('Switched')
  // The switch runs without a token, so both sets of files come from what is here already. An
  // empty diff shows that no file of the library is taken for a change of this branch.
  expect([...lib(), (await mine.run('diff')).out]).toEqual([['b.c', 'd', 'same.c'], 'ours', ''])
  expect(mine.read('lib/d/in.c')).toBe('ours')
  expect((await mine.run('branch', 'switch', 'main')).out).toContain('Switched')
  expect([...lib(), (await mine.run('diff')).out]).toEqual([['b.c', 'd', 'only.c', 'same.c'], 'theirs', ''])
})

test('a linked folder comes back with its branch, and a renamed one keeps nobody from the project', async () => {
  const library = await published({ 'lib/a.c': 'a' })
  const { mine, id } = await shared({ 'a.txt': 'a' })
  const both = await vaultToken(cloud, ann, id, [library.id])
  await mine.run('branch', 'create', 'before')
  await mine.online(both, 'link', 'add', 'vendor', library.id, '/lib')
  await mine.run('commit', 'linked')
  expect((await mine.online(both, 'push')).status).toBe(0)
  // The branch before has no link, so vendor leaves the disk with the switch and returns with
  // main, both times offline.
  expect([(await mine.run('branch', 'switch', 'before')).status, mine.names()]).toEqual([0, ['a.txt']])
  expect([(await mine.run('branch', 'switch', 'main')).status, mine.read('vendor/a.c')]).toEqual([0, 'a'])

  // The link still names /lib, which the newest save of the library no longer has.
  await library.mine.save('renamed', { 'lib/a.c': null, 'source/a.c': 'a' })
  expect((await library.mine.online(await vaultToken(cloud, ann, library.id), 'push')).status).toBe(0)
  const folder = tempFolder('late')
  const token = await vaultToken(cloud, ann, id, [library.id])
  const cloned = await kelm(folder, ['clone', `${cloud.env.VELLORAN_VAULT_URL}/${id}`, 'copy'], { token })
  // A new clone has nothing older to show and goes without the folder, but does not fail. The copy
  // that was filled earlier keeps its files and is told why.
  expect([cloned.status, engineCopy(join(folder, 'copy')).names()]).toEqual([0, ['a.txt']])
  const synced = await mine.online(token, 'sync')
  expect([synced.status, mine.read('vendor/a.c')]).toEqual([0, 'a'])
  expect(synced.out).toContain('vendor stays as it is: the linked project has no folder /lib')
  // An earlier save of it has the folder still.
  expect((await mine.online(token, 'link', 'add', 'first', library.id, '/lib', '--pin', '1')).status).toBe(0)
  expect(mine.names('first')).toEqual(['a.c'])
})

test('a linked folder that somebody moved is saved where it lies, and what another project has there comes back', async () => {
  const library = await published({ '.velloran.json': '{"name":"library"}', 'a.c': 'a', 'b.c': 'b' })
  const { mine, id } = await shared({ 'a.txt': 'a' })
  const both = await vaultToken(cloud, ann, id, [library.id])
  await mine.online(both, 'link', 'add', 'lib', library.id, '/')
  await mine.save('linked')
  renameSync(join(mine.root, 'lib'), join(mine.root, 'moved'))
  // In their new place the three files count as added to this project. None counts as deleted or
  // moved, since those in lib belonged to the library.
  expect((await mine.run('stage', '.', '--scan')).out).toBe('3 files (0 modified, 3 added, 0 deleted, 0 moved)')
  await mine.run('commit', 'moved')
  await library.mine.save('two', { 'a.c': 'a2', 'b.c': null })
  expect((await library.mine.online(await vaultToken(cloud, ann, library.id), 'push')).status).toBe(0)
  expect((await mine.online(both, 'sync')).status).toBe(0)
  // The sync fills lib from the newest save of the library, without b.c. The moved files are the
  // project's own by now and do not follow it.
  expect([mine.names('lib'), mine.read('lib/a.c'), mine.read('moved/a.c')]).toEqual([
    ['.velloran.json', 'a.c'],
    'a2',
    'a',
  ])
})

test('erased content leaves the stores, and comes back only when it is named', async () => {
  const { mine, id, annToken } = await shared({ 'secret.txt': 'a password', 'a.txt': 'a' })
  // Since init is spread last, a call can set its method and body and keeps the token; without
  // init it is a plain GET.
  const route = (what: string, init = {}) =>
    fetch(`${cloud.origin}/v1/repositories/${id}/${what}`, {
      headers: { authorization: `Bearer ${annToken}`, 'content-type': 'application/json' },
      ...init,
    })
  const asked = await route('obliterate', { method: 'POST', body: JSON.stringify({ paths: ['secret.txt'] }) })
  // The first answer names the run that this request asks for, so it has to be read before.
  await route(`tidy/${((await asked.json()) as { run: string }).run}`)
  // The erasure on the vault is one matter and Ann's own copy another, so the command is run here
  // as well. It also takes the file out of her folder.
  const here = await mine.records('fileObliterate', 'file', 'obliterate', '--path', join(mine.root, 'secret.txt'))
  expect([here.length, mine.names()]).toEqual([1, ['a.txt']])
  // The raw file is searched and not the tables, because a deleted row can leave its bytes behind
  // in the database file.
  expect(readFileSync(join(mine.root, '.quarn/store.db')).includes('a password')).toBe(false)
  const output = join(tempFolder('out'), 'file')
  const write = ['file', 'write', '--path', 'secret.txt', '--revision', '1', '--output', output]
  expect((await mine.online(annToken, ...write)).out).toContain('erased from the history')
  await mine.save('deleted')
  expect((await mine.online(annToken, 'push')).status).toBe(0)

  // The same text under the same path is saved again. Locally that is allowed; it is the push that
  // is turned down, with the path in the message.
  await mine.save('back', { 'secret.txt': 'a password' })
  const words = 'this save brings back secret.txt, erased from history'
  expect((await mine.online(annToken, 'push')).out).toContain(words)
  // Naming the path in the environment confirms that bringing it back is meant, and the same push
  // goes through.
  const named = { token: annToken, env: { KELM_BRING_BACK: 'secret.txt' } }
  expect((await kelm(mine.root, ['push'], named)).status).toBe(0)
})
