// A forked session gets its id only with its first turn. Until then the chat holds a marker: old id, `@`, position.
const MARKER = /^(\w[\w-]{7,63})@([\w.:-]{0,128})$/;

/** An empty `head` keeps the whole session. */
export const branchToken = (session: string, head: string): string => `${session}@${head}`;

/** Nothing for a plain session id. */
export function parseBranch(text: string): { session: string; head: string } | undefined {
  const [, session, head = ''] = MARKER.exec(text) ?? [];
  return session ? { session, head } : undefined;
}
