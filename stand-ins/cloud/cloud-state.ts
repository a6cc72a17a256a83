/*
 * Opens the cloud's one SQLite database and offers small helpers over it: named settings, random
 * ids, and answers already given. A process first opens the database, which also creates the
 * tables that are absent, and then passes the handle to whatever needs it. The helpers hold no
 * state between calls and prepare their statement anew, so two processes on the same file see one
 * truth. The schema at the end is a shared contract: `cleanups.ts`, for one, writes its SQL
 * straight against it, so a renamed column has to be renamed there as well.
 */
import { randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type Database from 'better-sqlite3-multiple-ciphers'
import { openSqlite } from '../../src/base/sqlite.ts'

/**
 * The bare database handle, with no layer between: whoever holds it can prepare statements on
 * every table, as `cleanups.ts` does on its own.
 */
export type CloudState = Database.Database

/**
 * Opens what the cloud keeps, but for the saves, in `<data>/cloud.db`. Several processes may hold it open: the running
 * cloud and the commands that make accounts and teams. Nothing is kept in memory, so each sees the others' work at once.
 */
export function openCloudState(data: string): CloudState {
  // With `recursive` an existing folder is no error, but its mode then stays as it was: 0o700
  // counts for folders made here.
  mkdirSync(data, { recursive: true, mode: 0o700 })
  const file = join(data, 'cloud.db')
  // Twenty seconds, as better-sqlite3 counts its timeout in milliseconds: a process that finds the
  // database locked by another waits that long before it fails as busy.
  const state = openSqlite(file, { timeout: 20_000 })
  // The file has to exist before its mode can be narrowed to its owner, so this follows the
  // opening. It comes before the switch to WAL because SQLite gives the `-wal` and `-shm` files
  // beside the database the mode of the database itself.
  chmodSync(file, 0o600)
  // With a write-ahead log, readers go on while another process writes. There is still one writer
  // at a time, for which the timeout above makes the others wait.
  state.pragma('journal_mode = WAL')
  // In WAL mode FULL syncs the log at every commit, so that what was committed also survives a
  // loss of power. NORMAL could lose the last commits then.
  state.pragma('synchronous = FULL')
  state.pragma('foreign_keys = ON')
  // An immediate transaction takes the write lock at its start, so two processes that open a new
  // database at once go one after the other, and the second finds the tables made. IF NOT EXISTS
  // leaves an existing table just as it is: a column added to the schema text does not reach a
  // database that already has that table.
  state.transaction(() => state.exec(TABLES)).immediate()
  return state
}

/** A value kept under a name, made by `first` when there is none yet. */
export function setting(state: CloudState, name: string, first: () => string): string {
  // An empty string counts as a known value, since the test is for undefined. `first` runs when no
  // row was found, even if another process then stores its value sooner.
  const known = readSetting(state, name)
  if (known !== undefined) return known
  // Of two processes that make it at once, one wins for both.
  state.prepare('INSERT OR IGNORE INTO settings (name, value) VALUES (?, ?)').run(name, first())
  // Read back instead of returning what `first` made, because the insert may have been ignored: if
  // one process stored 'x' while this one made 'y', both return 'x'.
  return readSetting(state, name)!
}

/**
 * Overwrites what stands under the name, where `setting` would keep it.
 */
export function putSetting(state: CloudState, name: string, value: string): void {
  state.prepare('INSERT OR REPLACE INTO settings (name, value) VALUES (?, ?)').run(name, value)
}

/**
 * `pluck` yields the column's value instead of a row object. The column is NOT NULL, so undefined
 * can only mean that there is no such name.
 */
export function readSetting(state: CloudState, name: string): string | undefined {
  return state.prepare('SELECT value FROM settings WHERE name = ?').pluck().get(name) as string | undefined
}

/**
 * Sixteen random bytes become 32 lowercase hex digits. That is enough chance for ids to be made
 * without asking the database, and they tell nothing of the order in which they were made.
 */
export function newId(): string {
  return randomBytes(16).toString('hex')
}

/** The answer once given to a call of a project's tags or a team's board: the same call sent again gets it again. */
export function answerOf(state: CloudState, scope: string, op: string): unknown {
  // Undefined says that the call was not answered yet, while a kept answer of JSON null comes back
  // as null. Callers have to compare with undefined and not test for truth.
  const answer = state.prepare('SELECT answer FROM answered WHERE scope = ? AND op = ?').pluck().get(scope, op)
  return answer === undefined ? undefined : JSON.parse(answer as string)
}

/**
 * A plain INSERT on purpose of the key: a second answer for the same scope and op throws instead
 * of replacing the first. Look with `answerOf` before keeping one.
 */
export function keepAnswer(state: CloudState, scope: string, op: string, answer: unknown): void {
  state.prepare('INSERT INTO answered (scope, op, answer) VALUES (?, ?, ?)').run(scope, op, JSON.stringify(answer))
}

// Times are milliseconds since the epoch. Lists and records stand as JSON.
const TABLES = `
CREATE TABLE IF NOT EXISTS settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS interfaces (seq INTEGER PRIMARY KEY, manifest TEXT NOT NULL, bundle BLOB NOT NULL);

CREATE TABLE IF NOT EXISTS accounts (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  email TEXT NOT NULL UNIQUE COLLATE NOCASE,
  image TEXT,
  -- Whether somebody has entered a code sent to the address, or was invited by it.
  verified INTEGER NOT NULL DEFAULT 0,
  deleted INTEGER NOT NULL DEFAULT 0,
  own_team TEXT NOT NULL,
  push_refused TEXT,
  usage TEXT NOT NULL DEFAULT '{}'
);
CREATE TABLE IF NOT EXISTS credentials (
  hash TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts(id),
  made INTEGER NOT NULL
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS credential_labels (
  hash TEXT PRIMARY KEY REFERENCES credentials(hash) ON DELETE CASCADE,
  kind TEXT NOT NULL,
  label TEXT NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS passwords (account TEXT PRIMARY KEY REFERENCES accounts(id), hash TEXT NOT NULL) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS second_factors (
  account TEXT PRIMARY KEY REFERENCES accounts(id),
  secret BLOB NOT NULL,
  confirmed INTEGER NOT NULL DEFAULT 0,
  last_step INTEGER NOT NULL DEFAULT 0,
  spare_codes TEXT NOT NULL DEFAULT '[]'
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS proofs (
  name TEXT PRIMARY KEY,
  hash TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES accounts(id),
  fields TEXT NOT NULL,
  until INTEGER NOT NULL,
  tries INTEGER NOT NULL
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS wrong_codes (name TEXT NOT NULL, at INTEGER NOT NULL);

CREATE TABLE IF NOT EXISTS teams (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  swarm TEXT NOT NULL DEFAULT 'files'
);
CREATE TABLE IF NOT EXISTS members (
  team TEXT NOT NULL REFERENCES teams(id),
  account TEXT NOT NULL REFERENCES accounts(id),
  badge TEXT NOT NULL,
  PRIMARY KEY (team, account)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS invitations (
  team TEXT NOT NULL REFERENCES teams(id),
  email TEXT NOT NULL COLLATE NOCASE,
  PRIMARY KEY (team, email)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS intents (
  address TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES accounts(id),
  team TEXT NOT NULL REFERENCES teams(id),
  public_link INTEGER NOT NULL,
  region TEXT NOT NULL,
  made INTEGER NOT NULL,
  PRIMARY KEY (address, account)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS projects (
  id TEXT PRIMARY KEY,
  address TEXT NOT NULL UNIQUE,
  display_name TEXT NOT NULL,
  owner TEXT NOT NULL REFERENCES accounts(id),
  team TEXT NOT NULL REFERENCES teams(id),
  region TEXT NOT NULL,
  public_link INTEGER NOT NULL,
  protection TEXT,
  deleted_at INTEGER,
  restore_until INTEGER,
  taken_down TEXT,
  scope INTEGER NOT NULL DEFAULT 1,
  made INTEGER NOT NULL,
  updated INTEGER NOT NULL
);
CREATE TABLE IF NOT EXISTS shares (
  project TEXT NOT NULL REFERENCES projects(id),
  account TEXT NOT NULL REFERENCES accounts(id),
  role TEXT NOT NULL,
  since INTEGER NOT NULL,
  PRIMARY KEY (project, account)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS tags (
  row INTEGER PRIMARY KEY,
  project TEXT NOT NULL REFERENCES projects(id),
  version INTEGER NOT NULL,
  key TEXT NOT NULL,
  value TEXT
);
CREATE INDEX IF NOT EXISTS tags_by_key ON tags (project, key);
CREATE INDEX IF NOT EXISTS tags_by_version ON tags (project, version);

CREATE TABLE IF NOT EXISTS threads (
  team TEXT NOT NULL REFERENCES teams(id),
  tk TEXT NOT NULL,
  level TEXT NOT NULL,
  key TEXT NOT NULL,
  label TEXT,
  meta TEXT NOT NULL DEFAULT '{}',
  pinned TEXT NOT NULL DEFAULT '[]',
  PRIMARY KEY (team, tk)
);
CREATE TABLE IF NOT EXISTS entries (
  team TEXT NOT NULL REFERENCES teams(id),
  seq INTEGER NOT NULL,
  tk TEXT NOT NULL,
  id TEXT NOT NULL UNIQUE,
  entry TEXT NOT NULL,
  hidden INTEGER NOT NULL DEFAULT 0,
  expires INTEGER,
  PRIMARY KEY (team, seq)
) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS entries_by_thread ON entries (team, tk, seq);
CREATE TABLE IF NOT EXISTS board_changes (
  team TEXT NOT NULL REFERENCES teams(id),
  seq INTEGER NOT NULL,
  tk TEXT NOT NULL,
  clock INTEGER NOT NULL,
  PRIMARY KEY (team, seq)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS agents (
  team TEXT NOT NULL REFERENCES teams(id),
  client TEXT NOT NULL,
  session TEXT NOT NULL,
  number INTEGER NOT NULL,
  PRIMARY KEY (team, client, session)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS seen (
  project TEXT NOT NULL REFERENCES projects(id),
  name TEXT NOT NULL,
  seen TEXT NOT NULL,
  PRIMARY KEY (project, name)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS claims (
  project TEXT NOT NULL REFERENCES projects(id),
  ticket TEXT NOT NULL COLLATE NOCASE,
  holder TEXT NOT NULL,
  claim TEXT NOT NULL,
  lapses INTEGER NOT NULL,
  PRIMARY KEY (project, ticket)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS runners (
  place TEXT NOT NULL,
  machine TEXT NOT NULL,
  name TEXT NOT NULL,
  account TEXT NOT NULL REFERENCES accounts(id),
  since INTEGER NOT NULL,
  PRIMARY KEY (place, machine)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS enroll_codes (
  hash TEXT PRIMARY KEY,
  account TEXT NOT NULL REFERENCES accounts(id)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS secrets (
  place TEXT NOT NULL,
  name TEXT NOT NULL,
  value BLOB NOT NULL,
  since INTEGER NOT NULL,
  PRIMARY KEY (place, name)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS secret_hands (
  place TEXT NOT NULL,
  name TEXT NOT NULL,
  setter TEXT NOT NULL,
  answers TEXT NOT NULL,
  PRIMARY KEY (place, name)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS runs (
  id INTEGER PRIMARY KEY,
  project TEXT NOT NULL REFERENCES projects(id),
  action TEXT NOT NULL,
  branch TEXT NOT NULL,
  number INTEGER,
  state TEXT NOT NULL,
  run TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS runs_by_action ON runs (project, action, branch, id);
CREATE INDEX IF NOT EXISTS runs_by_state ON runs (state) WHERE state <> 'ended';
CREATE TABLE IF NOT EXISTS run_logs (
  run INTEGER PRIMARY KEY REFERENCES runs(id),
  log TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS action_texts (
  project TEXT NOT NULL,
  hash TEXT NOT NULL,
  account TEXT NOT NULL,
  PRIMARY KEY (project, hash)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS action_approvals (
  project TEXT NOT NULL,
  action TEXT NOT NULL,
  hash TEXT NOT NULL,
  account TEXT NOT NULL,
  PRIMARY KEY (project, action, hash)
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS schedules (
  project TEXT NOT NULL REFERENCES projects(id),
  action TEXT NOT NULL,
  account TEXT NOT NULL,
  due INTEGER NOT NULL,
  PRIMARY KEY (project, action)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS answered (
  scope TEXT NOT NULL,
  op TEXT NOT NULL,
  answer TEXT NOT NULL,
  PRIMARY KEY (scope, op)
) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS cleanups (
  id TEXT PRIMARY KEY,
  project TEXT NOT NULL REFERENCES projects(id),
  paths TEXT NOT NULL,
  report TEXT
) WITHOUT ROWID;
CREATE TABLE IF NOT EXISTS accepted (
  repository TEXT NOT NULL,
  account TEXT NOT NULL,
  branch TEXT NOT NULL,
  save TEXT NOT NULL,
  PRIMARY KEY (repository, save)
);
`
