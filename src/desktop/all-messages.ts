/** What the developer tools remember, by names of theirs, without what would hide a message of the console. */
export function withAllMessages(remembered: Record<string, unknown>): Record<string, unknown> {
  const { 'console.sidebar-selected-filter': _filter, 'console.sidebar.width': _width, ...others } = remembered
  return { ...others, 'message-level-filters': '{"verbose":true,"info":true,"warning":true,"error":true}' }
}
