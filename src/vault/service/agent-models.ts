import { join } from 'node:path'
import { writeFileAtomic } from '../../base/replace-file.ts'
import { MODELS_FILE } from '../../install/agent-names.ts'

const MODELS_MOST = 500

/** The models that agents' sessions work with, kept in a file for those who ask by whom a post is. */
export function agentModels(dataDir: () => string): { note(sessionKey: string, model: string): void } {
  const models = new Map<string, string>()
  return {
    note(sessionKey, model) {
      models.delete(sessionKey)
      models.set(sessionKey, model)
      if (models.size > MODELS_MOST) models.delete(models.keys().next().value!)
      try {
        writeFileAtomic(join(dataDir(), MODELS_FILE), JSON.stringify({ v: 1, models: Object.fromEntries(models) }))
      } catch {}
    },
  }
}
