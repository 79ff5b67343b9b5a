/** Removes the query from every URL in a message. The engine's errors quote whole URLs, and queries hold keys. */
export function withoutQueries(text: string): string {
  return text.replace(/(\w+:\/\/[^\s?"'<>]*)\?[^\s"'<>]*/g, '$1');
}
