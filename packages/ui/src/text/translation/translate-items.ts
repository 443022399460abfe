import { hasCode } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type Answer, type TranslationItem, translateWithAi, translateWithGoogle } from './engines.ts';
import { getTrSettings } from './settings.ts';

export type { TranslationItem };

export interface TranslationResult {
  id: string;
  /** Null when nothing is to be shown: the text needs no translation, or it failed. */
  text: string | null;
  error?: true;
}

interface Following {
  /** The items are the lines of a video. */
  subtitles?: boolean;
  /** After it, nothing more is sent and nothing more reported. */
  signal?: AbortSignal;
  /** Hears of every result as it comes. */
  onResult?: (result: TranslationResult) => void;
  /** Hears once why the engine failed. */
  onFailure?: (error: unknown) => void;
}

const BATCH_ITEMS = 8;
const BATCH_CHARACTERS = 2500;
const AT_ONCE = 2;
/** So many texts are asked for alone in vain until no more are. */
const ENOUGH = 2;
const MOST_KEPT = 5000;

const cache = new Map<string, string | null>();

function batchesOf(items: TranslationItem[]): TranslationItem[][] {
  const batches: TranslationItem[][] = [];
  let size = Infinity;
  for (const item of items) {
    size += item.text.length;
    if (size > BATCH_CHARACTERS || batches.at(-1)!.length === BATCH_ITEMS) {
      batches.push([]);
      size = item.text.length;
    }
    batches.at(-1)!.push(item);
  }
  return batches;
}

/** Left to itself, a window with models never sends a text to a service that the user has not set up. */
function chosenEngine(): 'ai' | 'google' {
  const { trEngine } = getTrSettings();
  return trEngine !== 'auto' ? trEngine : useAppStore.getState().platform?.ai ? 'ai' : 'google';
}

/** One result for each item, in their order. An item without a usable answer is asked for once more, alone. */
export async function translateItems(
  items: TranslationItem[],
  lang: string,
  { subtitles, signal, onResult, onFailure }: Following = {},
): Promise<TranslationResult[]> {
  const engine = chosenEngine();
  const ask = (batch: TranslationItem[]) =>
    engine === 'ai' ? translateWithAi(batch, lang, subtitles, signal) : translateWithGoogle(batch, lang);
  const keyOf = ({ text, plain, math }: TranslationItem) => JSON.stringify([engine, lang, text, plain, math]);
  const results = new Map<TranslationItem, TranslationResult>();
  const settle = (item: TranslationItem, answer: Answer): boolean => {
    if (answer === undefined) return false;
    cache.set(keyOf(item), answer);
    if (cache.size > MOST_KEPT) cache.delete(cache.keys().next().value!);
    const result = { id: item.id, text: answer };
    results.set(item, result);
    if (!signal?.aborted) onResult?.(result);
    return true;
  };
  const waiting = batchesOf(items.filter((item) => !settle(item, cache.get(keyOf(item)))));
  let failed = false;
  let usable = 0;
  let useless = 0;
  /** A model that answers nothing as it was told will do no better with the rest. */
  const isHopeless = () => usable === 0 && useless >= ENOUGH;
  const askAlone = async (item: TranslationItem) => {
    if (settle(item, (await ask([item]).catch(() => []))[0])) usable++;
    else useless++;
  };
  const work = async () => {
    for (let batch = waiting.shift(); batch && !failed && !isHopeless() && !signal?.aborted; batch = waiting.shift()) {
      const answers = await ask(batch);
      const unanswered = batch.filter((item, at) => !settle(item, answers[at]));
      usable += batch.length - unanswered.length;
      while (usable === 0 && unanswered.length > 0 && !isHopeless() && !signal?.aborted)
        await askAlone(unanswered.shift()!);
      if (isHopeless() || signal?.aborted) return;
      await Promise.all(unanswered.map(askAlone));
    }
  };
  const fail = (error: unknown) => {
    if (!failed && !signal?.aborted) onFailure?.(error);
    failed = true;
  };
  await Promise.all(Array.from({ length: AT_ONCE }, () => work().catch(fail)));
  return items.map((item) => results.get(item) ?? { id: item.id, text: null, error: true });
}

/** What the user is told of a failed translation. */
export function failureText(error: unknown): string {
  return hasCode(error, 'no-model')
    ? tx('还没配置 AI 模型：在设置里配置，或在翻译选项里改用 Google 翻译')
    : tx('翻译失败：{msg}', { msg: cleanErrorText(error) });
}

const REPORT_PAUSE = 10_000;
let reported = { text: '', at: 0 };

/** Tells the user, but not again for every further paragraph that fails the same way. */
export function reportFailure(error: unknown): void {
  const text = failureText(error);
  if (text === reported.text && Date.now() - reported.at < REPORT_PAUSE) return;
  reported = { text, at: Date.now() };
  useAppStore.getState().showToast(text);
}
