/** Cuts addresses in a message off at their question mark: the engine quotes them whole, and keys stand behind it. */
export function withoutQueries(text: string): string {
  return text.replace(/(\w+:\/\/[^\s?"'<>]*)\?[^\s"'<>]*/g, '$1');
}
