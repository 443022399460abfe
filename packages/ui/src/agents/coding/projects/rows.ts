export type PaletteRow =
  { kind: 'project'; path: string; name: string; current: boolean } | { kind: 'daily'; current: boolean };

/** The current project first, and the everyday chats next. Without a current project they are the current ones. */
export function paletteProjectRows(projects: { path: string; name: string }[], current?: string): PaletteRow[] {
  const rows = projects
    .map(({ path, name }): PaletteRow => ({ kind: 'project', path, name, current: path === current }))
    .sort((a, b) => Number(b.current) - Number(a.current));
  return rows.toSpliced(current ? 1 : 0, 0, { kind: 'daily', current: !current });
}

export const termsOf = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean);

/** The items that hold every term. A match counts more in the title than below it, and most at the start. */
export function ranked<T extends { title: string; sub?: string }>(items: T[], terms: string[]): T[] {
  const match = (text: string, term: string) => {
    const at = text.toLowerCase().indexOf(term);
    return at < 0 ? 0 : at === 0 ? 1.5 : 1;
  };
  return items
    .flatMap((item) => {
      const scores = terms.map((term) => Math.max(match(item.title, term), 0.6 * match(item.sub ?? '', term)));
      return scores.includes(0) ? [] : { item, score: scores.reduce((sum, each) => sum + each, 0) };
    })
    .sort((a, b) => b.score - a.score)
    .map(({ item }) => item);
}

/** Splits a text into plain and bold runs; `terms` are in lower case. */
export function highlightTerms(text: string, terms: string[]): { text: string; bold: boolean; at: number }[] {
  const lower = text.toLowerCase();
  const ranges: [number, number][] = [];
  for (const term of terms.filter(Boolean)) {
    for (let at = lower.indexOf(term); at >= 0; at = lower.indexOf(term, at + term.length)) {
      ranges.push([at, at + term.length]);
    }
  }
  const runs: ReturnType<typeof highlightTerms> = [];
  let at = 0;
  const runTo = (end: number, bold: boolean) => {
    if (end > at) runs.push({ text: text.slice(at, end), bold, at });
    at = Math.max(at, end);
  };
  for (const [start, end] of ranges.sort((a, b) => a[0] - b[0])) {
    runTo(start, false);
    runTo(end, true);
  }
  runTo(text.length, false);
  return runs;
}
