let kept: NodeJS.ProcessEnv | undefined

/** Keeps the environment as this process got it. Called before anything sets variables of its own. */
export function keepStartEnvironment(): void {
  kept ??= { ...process.env }
}

/** The environment that this process was started with, for what it starts to live longer than itself. */
export function startEnvironment(): NodeJS.ProcessEnv {
  return kept ?? { ...process.env }
}
