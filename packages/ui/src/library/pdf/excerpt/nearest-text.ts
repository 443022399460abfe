/** A run of a text layer, in pixels from the layer's top-left corner. */
export interface RunBox {
  left: number;
  right: number;
  top: number;
  bottom: number;
  isRightToLeft?: boolean;
}

/** A gap that parts columns, as a share of a line's height; the blanks between words are runs themselves. */
const COLUMN_GAP = 0.5;

const outside = (value: number, from: number, to: number): number => Math.max(from - value, 0, value - to);
const isOneLine = (one: RunBox, other: RunBox): boolean => one.top < other.bottom && one.bottom > other.top;
const byFirst = (one: readonly number[], other: readonly number[]): number => one[0]! - other[0]!;

/** How far a line reaches to both sides of one of its runs, which may be a single word. */
function lineAround(boxes: readonly RunBox[], run: RunBox): { left: number; right: number } {
  const reach = COLUMN_GAP * (run.bottom - run.top);
  const line = { left: run.left, right: run.right };
  const row = boxes.filter((box) => isOneLine(box, run)).sort((one, other) => one.left - other.left);
  for (const { left, right } of row) if (left < line.right + reach) line.right = Math.max(line.right, right);
  for (const { left, right } of row.reverse()) if (right > line.left - reach) line.left = Math.min(line.left, left);
  return line;
}

/**
 * The run that is meant by a point beside the text: of the line at its height the nearest run of the same column, else
 * the nearest line above or below. A column is recognised by what stands straight above or below the point.
 */
export function nearestRun(boxes: readonly RunBox[], x: number, y: number): number {
  const away = boxes.map((box, index) => ({
    index,
    box,
    dx: outside(x, box.left, box.right),
    dy: outside(y, box.top, box.bottom),
  }));
  const nearest = (list: typeof away, distance: (run: (typeof away)[number]) => number) =>
    list.map((run) => [distance(run), run.index] as const).sort(byFirst)[0]?.[1];

  const straight = away.filter(({ dx }) => dx === 0);
  const run = boxes[nearest(straight, ({ dy }) => dy) ?? -1];
  const above = run && lineAround(boxes, run);
  const row = away.filter(({ dy }) => dy === 0);
  const inColumn = above ? row.filter(({ box }) => box.left < above.right && box.right > above.left) : row;
  return (
    nearest(inColumn, ({ dx }) => dx) ??
    nearest(straight, ({ dy }) => dy) ??
    nearest(away, ({ dx, dy }) => Math.hypot(dx, 4 * dy)) ??
    -1
  );
}

/**
 * Whether a point beside a line with letters that run to the left means its beginning or its end, and the run that
 * stands there. It needn't be the nearest: such a line may end with a word that is read from left to right.
 */
export function endBeside(
  boxes: readonly RunBox[],
  nearest: number,
  x: number,
): { run: number; isEnd: boolean } | null {
  const box = boxes[nearest];
  if (!box || outside(x, box.left, box.right) === 0) return null;
  const { left, right } = lineAround(boxes, box);
  if (outside(x, left, right) === 0) return null;
  const line = boxes.flatMap((other, index) =>
    isOneLine(other, box) && other.left < right && other.right > left ? [{ ...other, index }] : [],
  );
  if (!line.some(({ isRightToLeft }) => isRightToLeft)) return null;
  const [first, last] = [line[0]!, line.at(-1)!];
  const beginsAtRight = first === last ? first.isRightToLeft === true : first.left > last.left;
  const isEnd = x < left === beginsAtRight;
  return { run: (isEnd ? last : first).index, isEnd };
}

export interface Caret {
  node: Text;
  offset: number;
}

const rangeBox = (node: Text, from: number, to: number): DOMRect => {
  const range = document.createRange();
  range.setStart(node, from);
  range.setEnd(node, to);
  return range.getBoundingClientRect();
};

/** The place between two characters of a text that is nearest to a point of the window, however the text runs. */
function caretIn(node: Text, x: number, y: number): Caret {
  const { length } = node;
  const whole = rangeBox(node, 0, length);
  const [first, last] = [rangeBox(node, 0, 1), rangeBox(node, length - 1, length)];
  const [across, down] = [last.x - first.x, last.y - first.y];
  const upright = Math.abs(down) > Math.abs(across);
  const backwards = (upright ? down : across) < 0;
  const [from, to, at] = upright ? [whole.top, whole.bottom, y] : [whole.left, whole.right, x];
  const wanted = backwards ? to - at : at - from;
  const upTo = (count: number) => (count === 0 ? 0 : rangeBox(node, 0, count)[upright ? 'height' : 'width']);
  let [low, high] = [0, length];
  while (high - low > 1) {
    const middle = (low + high) >> 1;
    if (upTo(middle) <= wanted) low = middle;
    else high = middle;
  }
  const offset = wanted - upTo(low) > upTo(high) - wanted ? high : low;
  // Never between the two halves of a character outside the basic plane.
  return { node, offset: /[\uDC00-\uDFFF]/.test(node.data[offset] ?? '') ? offset + 1 : offset };
}

interface Runs {
  shape: string;
  count: number;
  texts: Text[];
  boxes: RunBox[];
}
const measured = new WeakMap<Element, Runs>();

/** The runs that a slice shows, measured again when its text or size has changed. */
function runsOf(slice: Element): Runs {
  const known = measured.get(slice);
  const frame = slice.getBoundingClientRect();
  const spans = [...slice.parentElement!.querySelectorAll<HTMLElement>('.pdf-text span')];
  const shape = `${frame.width} ${frame.height} ${slice.querySelector<HTMLElement>('.pdf-sheet')?.offsetTop}`;
  if (known?.shape === shape && known.count === spans.length) return known;
  const runs: Runs = { shape, count: spans.length, texts: [], boxes: [] };
  for (const span of spans) {
    const { left, right, top, bottom } = span.getBoundingClientRect();
    if (!(span.firstChild instanceof Text) || bottom <= frame.top || top >= frame.bottom) continue;
    runs.texts.push(span.firstChild);
    runs.boxes.push({
      left: left - frame.left,
      right: right - frame.left,
      top: top - frame.top,
      bottom: bottom - frame.top,
      isRightToLeft: span.dir === 'rtl',
    });
  }
  measured.set(slice, runs);
  return runs;
}

/** How far beside a line a press still means its text, as a share of the line's height. */
const BESIDE = 2;

/** Whether a press on a slice means its text, rather than a figure or an empty stretch. */
export function isAtText(slice: Element, x: number, y: number): boolean {
  const frame = slice.getBoundingClientRect();
  return runsOf(slice).boxes.some(({ left, right, top, bottom }) => {
    const distance = Math.hypot(outside(x - frame.left, left, right), outside(y - frame.top, top, bottom));
    // Some lines run downwards.
    return distance <= BESIDE * Math.min(right - left, bottom - top);
  });
}

/** The place in the text of the pages that a point of the window means; none where no text is. */
export function caretNear(pages: Element, x: number, y: number): Caret | null {
  const slices = [...pages.querySelectorAll('.pdf-slice')].filter((slice) => runsOf(slice).texts.length > 0);
  const frames = slices.map((slice) => slice.getBoundingClientRect());
  const distances = frames.map(({ top, bottom }) => outside(y, top, bottom));
  const at = distances.indexOf(Math.min(...distances));
  if (!slices[at] || !frames[at]) return null;
  const { texts, boxes } = runsOf(slices[at]);
  const across = x - frames[at].left;
  const nearest = nearestRun(boxes, across, y - frames[at].top);
  const beside = endBeside(boxes, nearest, across);
  const text = texts[beside?.run ?? nearest];
  if (text && beside) return { node: text, offset: beside.isEnd ? text.length : 0 };
  return text ? caretIn(text, x, y) : null;
}
