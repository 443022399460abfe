/** Matches the whole text; `*` stands for any text. Greedy from the left, so it never backtracks. */
export function wildcardMatches(pattern: string, text: string): boolean {
  const [first = '', ...middle] = pattern.split('*');
  const last = middle.pop();
  if (last === undefined) return text === first;
  if (!text.startsWith(first)) return false;
  let at = first.length;
  for (const piece of middle) {
    const found = text.indexOf(piece, at);
    if (found < 0) return false;
    at = found + piece.length;
  }
  return text.length - at >= last.length && text.endsWith(last);
}

/** Matches a path or a folder above it, name by name: `*` stays within a name, `**` stands for any number of names. */
export function pathPatternMatches(pattern: string[], path: string[]): boolean {
  let reached = [0];
  for (const piece of pattern) {
    const [earliest] = reached;
    if (earliest === undefined) return false;
    reached =
      piece === '**'
        ? Array.from({ length: path.length - earliest + 1 }, (_, index) => earliest + index)
        : reached.filter((at) => at < path.length && wildcardMatches(piece, path[at] ?? '')).map((at) => at + 1);
  }
  return reached.length > 0;
}
