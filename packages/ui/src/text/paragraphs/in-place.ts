/*
 * Puts a placeholder after each paragraph under a root and fills it with what `translate` returns.
 * With `all`, elements are opened as they near the viewport: `open` calls `examine`, fresh
 * paragraphs join `queue`, and `work` sends them one batch at a time. With `hover`, `translateAt`
 * calls `ask` directly, past the queue. Both share the `paragraphs` map, against which later
 * changes of the document are compared.
 */
import { isInTargetLanguage } from './languages.ts';
import { createParagraph, inserted, type Paragraph } from './paragraph.ts';
import { isBlock, LEFT_ALONE, runsOf } from './runs.ts';
import { segmentForTranslation } from './segments.ts';

/**
 * `id` is the position within one call, counted from '0', so it means nothing across calls.
 */
export interface ParagraphItem {
  id: string;
  text: string;
  plain?: string;
}

/**
 * Matched by `id`, so the order is free. A missing result counts as failed; a null text without
 * `error` means there is nothing to show.
 */
export interface ParagraphResult {
  id: string;
  text: string | null;
  error?: true;
}

export interface InPlaceOptions {
  lang: string;
  /** Every paragraph that comes into sight. */
  all: boolean;
  /** The paragraph that the pointer rests on while ⇧ is held. */
  hover: boolean;
  /** Closed keeps the translations from the document's own scripts. */
  mode: ShadowRootMode;
  translate(items: ParagraphItem[], hover: boolean): Promise<ParagraphResult[]>;
}

const MOST_ITEMS = 20;
/**
 * Counts the text with its tags; a longer run gets no placeholder.
 */
const LONGEST = 8000;
const AHEAD = '400px';
const CHANGES_PAUSE = 500;
const HOVER_REST = 300;

/** Shows translations after the paragraphs below an element, and follows its changes until `end`. */
export function translateInPlace(root: Element, { lang, all, hover, mode, translate }: InPlaceOptions) {
  /** By the elements that have been looked at. */
  const paragraphs = new Map<Element, Paragraph[]>();
  const queue: Paragraph[] = [];
  const changed = new Set<Element>();
  const listening = new AbortController();
  let look = { only: false, dim: false };
  let isAsking = false;
  let changesTimer: ReturnType<typeof setTimeout> | undefined;
  let hoverTimer: ReturnType<typeof setTimeout> | undefined;

  async function ask(batch: Paragraph[], isHover: boolean): Promise<void> {
    const items = batch.map(({ segment: { text, plain } }, at) => ({ id: String(at), text, plain }));
    const results = await translate(items, isHover);
    for (const [at, paragraph] of batch.entries()) {
      const result = results.find(({ id }) => id === String(at));
      paragraph.fill(result?.text ?? null, !result || result.error === true);
      // The look may have changed during the wait, and a translation can stand alone only once it
      // is shown.
      paragraph.restyle(look);
    }
  }

  /** The latest come first: what was scrolled past can wait. */
  async function work(): Promise<void> {
    // Callers may start this at any time: a loop already running also takes what has been queued
    // since.
    if (isAsking) return;
    isAsking = true;
    while (queue.length > 0 && !listening.signal.aborted) {
      // Paragraphs removed while they waited are dropped here, so 45 entries make batches of at
      // most 20, 20 and 5.
      const batch = queue.splice(0, MOST_ITEMS).filter(({ state }) => state === 'loading');
      if (batch.length > 0) await ask(batch, false);
    }
    isAsking = false;
  }

  /** Brings an element's paragraphs up to date; new ones are made only where they are `wanted`. */
  function examine(element: Element, wanted: boolean): { fresh: Paragraph[]; inner: Element[] } {
    const { runs, inner } = runsOf(element);
    const former = new Set(paragraphs.get(element));
    const [kept, fresh]: [Paragraph[], Paragraph[]] = [[], []];
    for (const run of runs) {
      const segment = segmentForTranslation({ childNodes: run });
      // The last node must be the same too, because the placeholder stands right after it.
      // `delete` then makes sure that two equal runs don't claim one old paragraph.
      const same = former.values().find((old) => old.segment.text === segment.text && old.run.at(-1) === run.at(-1));
      if (same && former.delete(same)) kept.push(same);
      else if (wanted && segment.text.length <= LONGEST && segment.plain.length > 1)
        if (!isInTargetLanguage(segment.plain, lang)) fresh.push(createParagraph(run, segment, mode));
    }
    for (const stale of former) stale.remove();
    // The entry is set even when it is empty, since its presence marks the element as looked at.
    paragraphs.set(element, [...kept, ...fresh]);
    // Copies that stand in for a hidden original are in the document as well and must not be
    // translated again.
    return { fresh, inner: inner.filter((child) => !inserted.has(child)) };
  }

  // An element is opened only when it comes into sight, so a long book costs no more than a page.
  const sight = new IntersectionObserver(
    (entries) => {
      const fresh = entries.filter((entry) => entry.isIntersecting).flatMap(({ target }) => open(target));
      queue.unshift(...fresh);
      // Paragraphs of different depths arrive frame by frame.
      setTimeout(work, 60);
    },
    { rootMargin: AHEAD, scrollMargin: AHEAD } as IntersectionObserverInit,
  );

  function open(element: Element, wanted = true): Paragraph[] {
    // With `wanted` false, an element opened earlier is watched again. Observing starts with a
    // report of where it stands, so new text in sight gets its paragraphs soon after.
    if (wanted) sight.unobserve(element);
    else sight.observe(element);
    const { fresh, inner } = examine(element, wanted);
    for (const child of inner) {
      if (paragraphs.has(child)) continue;
      // Such an element has no box of its own and would never be reported as in sight, so it is
      // opened along with its parent.
      if (getComputedStyle(child).display === 'contents') fresh.push(...open(child));
      else sight.observe(child);
    }
    return fresh;
  }

  function followChanges(): void {
    changesTimer = undefined;
    // Without this the map would keep detached elements in memory. Deleting from a map while
    // iterating over it is allowed.
    for (const [element, own] of paragraphs) {
      if (element.isConnected) continue;
      for (const paragraph of own) paragraph.remove();
      paragraphs.delete(element);
    }
    for (const element of changed)
      if (!element.isConnected) continue;
      else if (all) queue.push(...open(element, false));
      else examine(element, false);
    changed.clear();
    void work();
  }

  const changes = new MutationObserver((records) => {
    for (const { type, target, addedNodes, removedNodes } of records) {
      // Our own insertions and removals don't count, or each placeholder would set off another
      // look at its element.
      if (type === 'childList' && [...addedNodes, ...removedNodes].every((node) => inserted.has(node))) continue;
      let element = target instanceof Element ? target : target.parentElement;
      // Finds the nearest element already looked at. Elsewhere nothing needs doing, since opening
      // an element later reads its nodes as they are then.
      while (element && !paragraphs.has(element)) element = element.parentElement;
      if (element) changed.add(element);
      // Runs from the first change and isn't pushed back by later ones, so a page that changes
      // without pause is still followed.
      changesTimer ??= setTimeout(followChanges, CHANGES_PAUSE);
    }
  });

  function translateAt(target: Element): void {
    let block = target;
    while (block !== root && block.parentElement && !isBlock(block)) block = block.parentElement;
    if (!root.contains(block) || block.closest(LEFT_ALONE) || inserted.has(block)) return;
    const fresh: Paragraph[] = [];
    // Goes from the block down towards the target, making the paragraphs of each level, until no
    // inner child contains the target.
    for (let element: Element | undefined = block; element; ) {
      // Failed paragraphs are forgotten here, so `examine` makes them afresh: pointing at them
      // again is a retry.
      const unfailed = paragraphs.get(element)?.filter(({ state }) => state !== 'failed');
      paragraphs.set(element, unfailed ?? []);
      const found = examine(element, true);
      fresh.push(...found.fresh);
      element = found.inner.find((child) => child.contains(target));
    }
    // Of 23 fresh paragraphs, 20 are sent and 3 are marked as failed, which leaves them to the
    // next hover.
    for (const surplus of fresh.splice(MOST_ITEMS)) surplus.fill(null, true);
    if (fresh.length > 0) void ask(fresh, true);
  }

  /** Only a person's own pointer and keys count. */
  function followHover(): void {
    let under: EventTarget | null = null;
    function heard(event: MouseEvent | KeyboardEvent): void {
      if (!event.isTrusted) return;
      clearTimeout(hoverTimer);
      const isMove = event.type === 'mousemove';
      if (isMove) under = event.target;
      // Letting go of ⇧ passes this test too, but `shiftKey` is then false, so it only cancels the
      // wait.
      const isHeld = event instanceof MouseEvent ? isMove && !event.buttons : event.key === 'Shift';
      const target = under;
      if (isHeld && event.shiftKey && target instanceof Element)
        hoverTimer = setTimeout(() => translateAt(target), HOVER_REST);
    }
    for (const type of ['mousemove', 'mousedown', 'keydown', 'keyup'] as const)
      addEventListener(type, heard, { capture: true, signal: listening.signal });
  }

  changes.observe(root, { childList: true, characterData: true, subtree: true });
  if (hover) followHover();
  if (all) queue.push(...open(root));
  void work();

  return {
    restyle(wanted: typeof look): void {
      look = wanted;
      for (const own of paragraphs.values()) for (const paragraph of own) paragraph.restyle(look);
    },
    end(): void {
      // Removes the window's listeners and stops `work` after the batch under way. Answers that
      // still arrive change nothing, since `fill` ignores a paragraph that is no longer loading.
      listening.abort();
      sight.disconnect();
      changes.disconnect();
      clearTimeout(changesTimer);
      clearTimeout(hoverTimer);
      for (const own of paragraphs.values()) for (const paragraph of own) paragraph.remove();
    },
  };
}
