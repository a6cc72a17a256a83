import { viewRulesOf } from '../../history/view-rules-file.ts'
import { compileView, inViewUnder } from '../../rules/view-matcher.ts'

/** Tells which files the copy takes in; its view is read once, when the test is made. */
export function inViewTest(root: string): (path: string) => boolean {
  const rules = compileView(viewRulesOf(root).rules)
  return path => inViewUnder(rules, path)
}
