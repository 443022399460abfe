import { messageHead } from '../../guard/index.ts';

interface Deed {
  key: string;
  tool: string;
  /** What it touches, in words. */
  place?: string;
}

/**
 * Marks by which an act is known again. A second message counts as the same one whichever words it is put in, and a press as
 * the same wherever the button has its name: on a page that has loaded anew, the key is another one.
 */
export function deedsOf({ key, tool, place }: Deed, args: Record<string, unknown>): string[] {
  const { to, subject = '' } = messageHead(args);
  return [
    key,
    ...(to.length > 0 ? [JSON.stringify([...to.toSorted(), subject])] : []),
    ...(place && /^(?:browser|desktop|phone)_/.test(tool) ? [`${tool} ${place}`] : []),
  ];
}
