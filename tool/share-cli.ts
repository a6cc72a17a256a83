// The command-line tool `quarn`. Commands that only read are programs of their own, without the rest of the vault:
// people and scripts ask for them all the time.
import { createRequire } from 'node:module'
import { COMMANDS } from './command-list.ts'
import { wordsAsked } from './words-asked.ts'

const asked = COMMANDS.find(({ name }) => name === wordsAsked().find(word => !/^-|^help$/.test(word)))
// Any of them can print the list of commands.
if (asked && !asked.reads) await import(new URL('everything.js', import.meta.url).href)
else createRequire(import.meta.url)(`./${asked?.name ?? 'log'}.cjs`)
