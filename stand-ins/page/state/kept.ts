import { effect, type Signal, signal } from '@preact/signals'

/** A value that outlives the page, which is loaded anew whenever its window was closed. */
export function kept<Value>(name: string, none: Value): Signal<Value> {
  const value = signal<Value>(JSON.parse(localStorage.getItem(name) ?? 'null') ?? none)
  effect(() => localStorage.setItem(name, JSON.stringify(value.value ?? null)))
  return value
}
