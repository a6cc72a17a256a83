// What a trial in real agents takes of Velloran.

export { trustDigest } from '../../src/vault/plovertack/hook-files/codex.ts'
export { install, status } from '../../src/vault/plovertack/index.ts'
export { addTo } from '../../src/wexlar-mcp/index.ts'
