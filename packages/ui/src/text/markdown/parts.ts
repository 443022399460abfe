import type { Links } from './inline-rules.ts';
import { joinOpenMarkup } from './open-markup.ts';
import { lexBlocks, linksOf } from './parser.ts';

/** About how many characters a part has. */
const PART = 30_000;

/** Blocks that go on with a paragraph before them, or are taken into it. */
const JOINED = new Set(['paragraph', 'text']);

/** At the start of a part that would be code, as some paragraphs in the middle of a text are not. */
const INDENTED = /^(?: {4}| {0,3}\t)/;

/**
 * The end of the part that begins at `from`: where a paragraph or heading follows that nothing before it reaches into. What
 * stands near the end of the piece that is looked at could still go on behind it, so the last blocks don't count.
 */
function endOfPart(text: string, from: number, size: number): number {
  for (let length = size; from + length < text.length; length *= 2) {
    const piece = text.slice(from, text.lastIndexOf('\n', from + length) + 1);
    const blocks = joinOpenMarkup(lexBlocks(piece));
    let end = from + piece.length;
    for (let at = blocks.length - 1; at > 0; at--) {
      const [before, block] = [blocks[at - 1]!, blocks[at]!];
      end -= block.raw.length;
      const isStart =
        (block.type === 'paragraph' || block.type === 'heading') &&
        !JOINED.has(before.type) &&
        !INDENTED.test(block.raw);
      if (isStart && at < blocks.length - 3 && text[end - 1] === '\n' && text.startsWith(block.raw, end)) return end;
    }
  }
  return text.length;
}

/** A long text cut between its blocks, so that each part reads as it does in the whole. `links` takes up the addresses of its reference links. */
export function* cutIntoParts(text: string, links: Links, size = PART): Generator<string, void> {
  for (let from = 0; from < text.length; ) {
    const part = text.slice(from, endOfPart(text, from, size));
    from += part.length;
    if (part.includes(']:')) Object.assign(links, { ...linksOf(part), ...links });
    yield part;
  }
}
