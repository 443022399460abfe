import type { Card } from '@lumivane/core/formats';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { loadTypesetter } from '../../../kit/typeset/index.ts';
import { CardFace } from '../card/CardFace.tsx';
import { knownHeight, noteHeight } from './heights.ts';

export interface Unmeasured {
  card: Card;
  width: number;
  /** The top card of the map's tree. */
  root: boolean;
}

const START = 400;
/** So long the user's own movements go first. */
const PAUSE = 500;
const AT_ONCE = 4;
/** Enough of a frame is left for so many cards. */
const NEEDED = 6;
/** So often the map is laid out anew while its cards are being measured. */
const BETWEEN = 1000;

const holdsFormula = ({ card: { title, excerpt, note } }: Unmeasured): boolean =>
  /\$|\\[([]/.test(`${title} ${excerpt} ${note}`);

const whenIdle = (work: (left: () => number) => void): void => {
  if (typeof requestIdleCallback === 'function')
    requestIdleCallback((deadline) => work(() => deadline.timeRemaining()), { timeout: 2000 });
  else setTimeout(() => work(() => 0), 50);
};

/**
 * Measures cards that are out of sight while the page has nothing else to do, so that the map has its right shape
 * before the user comes to them; it waits while they are `busy`. `onMeasured` is called now and then, and at the end. Gives the function that ends it.
 */
export function measureAhead(
  host: HTMLElement,
  cards: readonly Unmeasured[],
  busy: () => boolean,
  onMeasured: () => void,
): () => void {
  const waiting = cards.filter(({ card, width, root }) => knownHeight(card, width, root) === undefined);
  let stopped = waiting.length === 0;
  if (stopped) return () => {};
  const place = host.appendChild(document.createElement('div'));
  const root = createRoot(place);
  let at = 0;
  let told = performance.now();

  const measure = (batch: readonly Unmeasured[]) => {
    const faces = batch.map(({ card, width, root: top }, index) => (
      <div key={at + index} style={{ width }}>
        <CardFace card={card} root={top} still />
      </div>
    ));
    flushSync(() => root.render(faces));
    batch.forEach(({ card, width, root: top }, index) => {
      noteHeight(card, width, top, (place.children[index] as HTMLElement).offsetHeight);
    });
    // Between two batches, nobody meets a card of the page twice.
    flushSync(() => root.render(null));
  };
  const step = (left: () => number): void => {
    if (stopped) return;
    if (busy()) {
      setTimeout(() => whenIdle(step), PAUSE);
      return;
    }
    do {
      measure(waiting.slice(at, at + AT_ONCE));
      at += AT_ONCE;
    } while (at < waiting.length && left() > NEEDED);
    const done = at >= waiting.length;
    if (done || performance.now() - told > BETWEEN) {
      told = performance.now();
      onMeasured();
    }
    if (!done) whenIdle(step);
  };
  const timer = setTimeout(async () => {
    if (waiting.some(holdsFormula)) await loadTypesetter().catch(() => {});
    whenIdle(step);
  }, START);
  return () => {
    stopped = true;
    clearTimeout(timer);
    // Not while React renders the page around it.
    setTimeout(() => {
      root.unmount();
      place.remove();
    });
  };
}
