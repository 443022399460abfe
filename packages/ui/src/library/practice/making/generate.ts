/*
 * Asks the model for new practice items and adds the usable ones to a set. The two exported makers
 * choose their cards first, then hand generate a function that prepares the prompt and a reader
 * for the reply. The store's generating field is the lock: a second run gives 0 while it is taken,
 * and a run that no longer finds its own mark there leaves the store alone. A run that fails while
 * it holds the lock puts the problem in the store's error field.
 */
import { type Card, cardKey, newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  fragmentItemsFrom,
  fragmentsPrompt,
  type Material,
  mapsOutline,
  type PracticeItem,
  type Prompt,
  parseJsonArray,
  questionItemsFrom,
  questionsPrompt,
  quoteItemsFrom,
  quotesPrompt,
  type SetPractice,
  weakestCards,
} from '@lumivane/core/practice';
import { useAppStore } from '../../../frame/app/index.ts';
import { completeUnlessStopped } from '../../../kit/platform/index.ts';
import { refreshPractice, usePracticeStore } from '../practice-store.ts';
import { problemOf } from '../problem.ts';
import { freshPassages } from './passages.ts';

type Kind = PracticeItem['kind'];

/** One request to the model, and how its reply is read. */
interface Order {
  request: Prompt;
  read(entries: unknown[], model: string): PracticeItem[];
  noneUsable(length: number): string;
}

const CARDS_OFFERED = 10;
const PASSAGES_OFFERED = 4;
const ITEMS_ASKED = 12;

function materialOf({ vault, set, pool }: SetPractice, cards: Card[]): Material {
  return { name: vault.sets.get(set)?.meta.name || set, outline: mapsOutline(vault.mapsOf(set), pool.cards), cards };
}

/** Gives the number of items made; what went wrong stands in the store. */
async function generate(practice: SetPractice, kind: Kind, n: number, prepare: () => Promise<Order>): Promise<number> {
  const ai = useAppStore.getState().platform?.ai;
  if (!ai || usePracticeStore.getState().generating) return 0;
  // Compared by identity, so a cancelled run can't take a later one of the same kind and size for
  // itself.
  const mark = { kind, n, stop: new AbortController() };
  const wanted = () => usePracticeStore.getState().generating === mark;
  usePracticeStore.setState({ generating: mark, error: null });
  try {
    const order = await prepare();
    // Preparing may read whole sources. A run cancelled meanwhile ends here and sends no request.
    if (!wanted()) return 0;
    const entries = parseJsonArray(await completeUnlessStopped(ai, order.request, mark.stop.signal));
    // The status only supplies the model's name, so its failure must not cost a reply that has
    // already come; the name is then 'ai'.
    const status = await ai.status().catch(() => undefined);
    // This is the last look before the items are added. Cancelling after it no longer keeps them
    // out.
    if (!wanted()) return 0;
    const items = order.read(entries, status?.effective.chat?.model ?? 'ai');
    // A reply without a usable entry counts as a failure, and the message tells how many entries
    // came.
    if (items.length === 0) throw new Error(order.noneUsable(entries.length));
    await practice.addItems(items);
    refreshPractice();
    return items.length;
  } catch (error) {
    // After a cancel the mark is gone, so the error that the abort itself raises isn't shown.
    if (wanted()) usePracticeStore.setState({ error: problemOf(error) });
    return 0;
  } finally {
    // Runs on each way out of the try, so the check is needed: without it a cancelled run would
    // clear the mark of the run that followed.
    if (wanted()) usePracticeStore.setState({ generating: null });
  }
}

export function cancelGeneration(): void {
  // Clearing the field at once frees the lock, so a new run can start before the aborted one has
  // settled.
  usePracticeStore.getState().generating?.stop.abort();
  usePracticeStore.setState({ generating: null });
}

/** Has the excerpts of the next cards that need it made into quote fragments. */
export async function generateQuotes(practice: SetPractice, count = 16): Promise<number> {
  practice.buildPool();
  const cards = practice.cardsNeedingQuotes().slice(0, count);
  if (cards.length === 0) return 0;
  return generate(practice, 'fragment', cards.length, async () => ({
    request: quotesPrompt(materialOf(practice, cards)),
    read: (entries, model) => quoteItemsFrom(entries, cards, model),
    noneUsable: (length) => tx('整理原文卡：模型返回了 {length} 条，但没有一条合格', { length }),
  }));
}

/** Has questions or fragments written about the cards that have the fewest. */
export function generateItems(practice: SetPractice, kind: Kind): Promise<number> {
  const { pool, graph, cards: all } = practice.buildPool();
  const cards = weakestCards([...all.values()], pool, graph, kind, CARDS_OFFERED);
  const offered = new Set(cards.map(cardKey));
  // Quote cards come from generateQuotes, so they count neither as uses of a passage nor as
  // existing items here.
  const made = pool.filter((item) => item.kind === kind && item.type !== 'quote');
  const [prompt, itemsFrom] =
    kind === 'question' ? [questionsPrompt, questionItemsFrom] : [fragmentsPrompt, fragmentItemsFrom];
  return generate(practice, kind, cards.length, async () => {
    // Questions keep to what the user put on cards, as long as those say enough.
    const cardsSuffice = kind === 'question' && cards.filter((card) => card.excerpt || card.note).length >= 4;
    // Fragments ask for passages whatever the cards hold. Questions do so with three cards that
    // have an excerpt or note, but not with four.
    const passages = cardsSuffice ? [] : await freshPassages(practice.vault, practice.set, made, PASSAGES_OFFERED);
    // Thrown while preparing, inside generate's try, so the message reaches the store like other
    // failures.
    if (cards.length + passages.length === 0)
      throw new Error(tx('这个集合里还没有可以练的内容：先导入原文或写几张卡片。'));
    // Only items that touch an offered card matter for avoiding repeats, and taking the last 40
    // bounds the length of the prompt.
    const existing = made.filter((item) => item.cards.some((key) => offered.has(key))).slice(-40);
    return {
      request: prompt({ ...materialOf(practice, cards), passages, existing }, ITEMS_ASKED),
      read: (entries, model) => itemsFrom(entries, offered, model, newId, passages),
      noneUsable: (length) => tx('模型返回了 {length} 条，但没有一条合格', { length }),
    };
  });
}
