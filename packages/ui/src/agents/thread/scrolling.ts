import './thread.css';

/** So near the end, scrolling down takes up following again. */
const NEAR_END = 32;
/** From so far above the end, the way back is offered. */
const FAR_FROM_END = 160;
/** Messages are drawn when they come within this distance of the view. */
const AHEAD = '1200px 0px';

export interface ThreadScrolling {
  /** Goes to the end and stays there while the thread grows. */
  follow(): void;
  /** Calls back once, when a message's place comes near the view. Gives the function that stops waiting. */
  whenNear(place: Element, near: () => void): () => void;
  stop(): void;
}

const threads = new Set<{ sessionKey: string; show(index: number): void }>();

export function scrollToMessage(sessionKey: string, index: number): void {
  for (const thread of threads) if (thread.sessionKey === sessionKey) thread.show(index);
}

/** Those that wait for an answer, the latest last: a search of a long thread takes longer than a piece of text. */
const cards = new Set<Element>();

/** Has a card shown from its top where it is tall. Gives the function that ends it. */
export function noteCard(card: Element): () => void {
  cards.add(card);
  return () => void cards.delete(card);
}

/** Keeps a thread at its end while it grows, and wherever the reader has scrolled to otherwise. */
export function startScrolling(
  sessionKey: string,
  view: HTMLElement,
  onAway: (away: boolean) => void,
): ThreadScrolling {
  const listening = new AbortController();
  let following = true;
  let top = 0;
  const distance = () => view.scrollHeight - view.scrollTop - view.clientHeight;

  const setFollowing = (on: boolean) => {
    following = on;
    // The browser's scroll anchoring holds the reader's place; at the end it would only work against us.
    view.style.overflowAnchor = on ? 'none' : '';
  };
  const shown = new WeakSet<Element>();
  /** The end of a tall card would hide what it asks, so its reader begins at the top. */
  const showTallCard = () => {
    const card = [...cards].findLast((one) => view.contains(one));
    if (!card || shown.has(card) || card.clientHeight <= view.clientHeight) return;
    shown.add(card);
    setFollowing(false);
    card.scrollIntoView({ block: 'start' });
  };
  const settle = () => {
    if (following) {
      view.scrollTop = view.scrollHeight;
      showTallCard();
    } else if (distance() <= 1) setFollowing(true);
    top = view.scrollTop;
    onAway(!following && distance() > FAR_FROM_END);
  };
  const follow = () => {
    setFollowing(true);
    settle();
  };

  view.addEventListener(
    'scroll',
    () => {
      if (view.scrollTop < top && distance() > 1) setFollowing(false);
      else if (view.scrollTop > top && distance() <= NEAR_END) setFollowing(true);
      top = view.scrollTop;
      onAway(!following && distance() > FAR_FROM_END);
    },
    { signal: listening.signal },
  );
  // What the reader unfolds must not be pushed up and away by its own content.
  view.addEventListener(
    'click',
    ({ target }) => {
      if ((target as Element).closest('[aria-expanded="false"], details:not([open]) > summary')) setFollowing(false);
    },
    { capture: true, signal: listening.signal },
  );
  const resized = new ResizeObserver(settle);
  for (const element of [view, ...view.children]) resized.observe(element);

  const waiting = new Map<Element, () => void>();
  const nearing = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) if (isIntersecting) waiting.get(target)?.();
    },
    { root: view, rootMargin: AHEAD },
  );

  const thread = {
    sessionKey,
    async show(index: number) {
      // Its block is drawn only on the way there, and its neighbours after it.
      for (let frame = 0; frame < 8; frame++) {
        setFollowing(false);
        const places = [...view.querySelectorAll<HTMLElement>('[data-message]')];
        places.findLast(({ dataset }) => Number(dataset.message) <= index)?.scrollIntoView({ block: 'start' });
        await new Promise(requestAnimationFrame);
      }
    },
  };
  threads.add(thread);
  follow();

  return {
    follow,
    whenNear(place, near) {
      waiting.set(place, near);
      nearing.observe(place);
      return () => {
        waiting.delete(place);
        nearing.unobserve(place);
      };
    },
    stop() {
      threads.delete(thread);
      listening.abort();
      resized.disconnect();
      nearing.disconnect();
    },
  };
}
