/*
 * Sends messages out as JSON through `post` and pairs translation requests with their answers.
 * `translate` numbers the items and leaves a resolver for each in `waiting`; `fill` later hands in
 * results by those numbers, and each goes back under the id its item came with.
 */
import type { PageMessage } from '@lumivane/core/channels';
import type { ParagraphItem, ParagraphResult } from '../../text/paragraphs/index.ts';

declare const post: (text: string) => void;

/** A request that is not wanted any more gets no answer. */
const PATIENCE = 180_000;

const waiting = new Map<string, (result: ParagraphResult) => void>();
let count = 0;

export const say = (message: PageMessage): void => post(JSON.stringify(message));

export function translate(
  items: ParagraphItem[],
  kind: Pick<PageMessage, 'hover' | 'sub'>,
): Promise<ParagraphResult[]> {
  const sent = items.map((item) => ({ ...item, id: String(++count) }));
  // An async callback runs at once up to its first await, so all resolvers are waiting before
  // `say` posts the request.
  const results = sent.map(async ({ id }, at) => {
    const { promise, resolve } = Promise.withResolvers<ParagraphResult>();
    const timer = setTimeout(() => resolve({ id, text: null, error: true }), PATIENCE);
    waiting.set(id, resolve);
    const result = await promise;
    clearTimeout(timer);
    waiting.delete(id);
    return { ...result, id: items[at]!.id };
  });
  say({ items: sent, ...kind });
  return Promise.all(results);
}

export function fill(results: ParagraphResult[]): void {
  // Results whose number is no longer waiting are ignored.
  for (const result of results) waiting.get(result.id)?.(result);
}

/** Listens before the page does, and only to what no script has made up. */
export function onTrusted<Type extends keyof GlobalEventHandlersEventMap>(
  type: Type,
  listener: (event: GlobalEventHandlersEventMap[Type]) => void,
  signal?: AbortSignal,
): void {
  addEventListener(type, (event) => event.isTrusted && listener(event as never), { capture: true, signal });
}
