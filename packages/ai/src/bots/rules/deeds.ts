import { messageHead } from '../../guard/index.ts';

/** Marks by which an act is known again. A second message counts as the same one whichever words it is put in. */
export function deedsOf(key: string, args: Record<string, unknown>): string[] {
  const { to, subject = '' } = messageHead(args);
  return [key, ...(to.length > 0 ? [JSON.stringify([...to.toSorted(), subject])] : [])];
}
