/** The package of this other name says in its own types only what it is called there. */
declare module 'better-sqlite3-node-api' {
  import Database from 'better-sqlite3-multiple-ciphers'

  export default Database
}
