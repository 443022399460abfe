// What the history tool answers. Sizes and offsets count UTF-16 units.
import { THREAD_TOOL, type ThreadQuery } from '../../history/index.ts';
import {
  boundary,
  directoryLine,
  type HandoffTurn,
  itemLabel,
  itemNumber,
  itemRole,
  itemText,
  turnName,
} from './turns.ts';

/**
 * Both the size of an answer when none is asked for and the most that can be asked for.
 */
const READ_MAX_CHARS = 24_000;
const ITEM_DEFAULT_CHARS = 4000;
/** For an item's label and its marker. */
const ITEM_MARGIN = 120;

export interface ThreadSeg {
  shell: string;
  name?: string;
  readable: boolean;
  turns: number;
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(most, Math.floor(value)));

/**
 * "3.2" means the second item of the turn whose `n` is 3. Anything of another form leaves both
 * parts undefined, `Number` makes NaN of them, and the search ends in the message instead of an
 * error.
 */
function itemPage(turns: readonly HandoffTurn[], number: string, offset: number, size: number): string {
  const [, n, k] = /^(\d+)\.(\d+)$/.exec(number.trim()) ?? [];
  const item = turns.find((turn) => turn.n === Number(n))?.items[Number(k) - 1];
  if (!item)
    return `No item "${number}". Items are numbered "<turn>.<k>"; call ${THREAD_TOOL} without arguments to see the turns.`;

  const text = itemText(item);
  const from = boundary(text, Math.floor(offset));
  // An offset beyond the end gives an empty slice and no marker. `size` is at least 500, so even
  // after `boundary` has stepped back by one, `to` lies ahead of `from` while text is left, and
  // following the markers reaches the end.
  const to = boundary(text, from + size);
  const more = to < text.length ? `\n[continue with item="${number}" textOffset=${to}]` : '';
  return `[${number}] ${itemRole(item)} (chars ${from}-${to} of ${text.length}):\n${text.slice(from, to)}${more}`;
}

function turnPage(turns: readonly HandoffTurn[], number: number, size: number): string {
  const turn = turns.find(({ n }) => n === Math.floor(number));
  if (!turn) return `No turn ${number}. This conversation has turns ${turns[0]?.n ?? 0}-${turns.at(-1)?.n ?? 0}.`;

  // With a size of 24000, ten items get 2400 each, three get 4000 instead of 8000, and two hundred
  // get 200 instead of 120. That lower limit can add up to more than the page holds, hence the
  // check of `room` below.
  const share = clamp(size / turn.items.length, 200, ITEM_DEFAULT_CHARS);
  const pieces = [`## ${turnName(turn)}`];
  let used = pieces[0].length;
  for (const [position, item] of turn.items.entries()) {
    const itemArgument = `item="${itemNumber(turn, position)}"`;
    const room = Math.min(share, size - used - ITEM_MARGIN);
    if (room <= 0) {
      // The count includes the item at `position`, which has not been shown: stopping at index 7
      // of 10 gives 3.
      pieces.push(`[${turn.items.length - position} more item(s); read them with ${itemArgument} ...]`);
      break;
    }
    const text = itemText(item);
    const cut = boundary(text, room);
    const more =
      cut < text.length ? `\n[cut at ${cut} of ${text.length}; continue with ${itemArgument} textOffset=${cut}]` : '';
    const piece = itemLabel(turn, position) + text.slice(0, cut) + more;
    pieces.push(piece);
    // The 2 is for the blank line that `join` puts between the pieces.
    used += piece.length + 2;
  }
  return pieces.join('\n\n');
}

const segmentText = ({ shell, name, readable, turns }: ThreadSeg) =>
  `${name || shell}${readable ? '' : ' (not readable)'}: ${turns} turn(s)`;

function overviewPage(turns: readonly HandoffTurn[], segments: readonly ThreadSeg[], after: number, size: number) {
  const segmentsLine = segments.length > 0 ? `Segments: ${segments.map(segmentText).join(' -> ')}` : '';
  const lines = [
    `This conversation has ${turns.length} turn(s). Read one with turn=<n>, or one item with item="<turn>.<k>" (textOffset to continue long text).`,
    segmentsLine,
  ];
  let used = segmentsLine.length;
  let lastListed = after;
  for (const turn of turns.filter(({ n }) => n > after)) {
    const line = directoryLine(turn);
    used += line.length + 1;
    // If turn 13 does not fit, the marker says afterTurn=12, and the next call starts with 13.
    if (used > size) {
      lines.push(`[more: call again with afterTurn=${lastListed}]`);
      break;
    }
    lines.push(line);
    lastListed = turn.n;
  }
  return lines.filter(Boolean).join('\n');
}

/** One item, else one turn, else the list of turns. */
export function readThread(
  turns: readonly HandoffTurn[],
  { item, turn, textOffset, maxChars, afterTurn }: ThreadQuery,
  segments: readonly ThreadSeg[] = [],
): string {
  const size = clamp(maxChars || READ_MAX_CHARS, 500, READ_MAX_CHARS);
  if (item) return itemPage(turns, item, textOffset || 0, size);
  // Turn 0 is a turn like the others, so this asks for undefined and not for a falsy value.
  if (turn !== undefined) return turnPage(turns, turn, size);
  return overviewPage(turns, segments, Math.floor(afterTurn || -1), size);
}
