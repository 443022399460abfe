// A model that answers at its own pace, and sometimes uses its tool first.
import { type AssistantMessage, createAssistantMessageEventStream } from '@earendil-works/pi-ai';
import type { Host } from '../computer.ts';

declare const simulation: Host;

export * from '../../../src/main/models/index.ts';

const model = { id: 'm', name: 'M', api: 'a', provider: 'p', input: ['text'], contextWindow: 200_000, maxTokens: 9000 };

/**
 * Each local export here takes precedence over one of the same name from the star export above.
 */
export const modelFor = async () => model;
export const pickModel = modelFor;
export const effortFor = () => 'off';
export const isSubscription = () => false;
export const aiComplete = async () => '';

const NOTHING = { input: 1, output: 1, cacheRead: 0, cacheWrite: 0, totalTokens: 2 };
const PRICE = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 };

interface Said {
  role: string;
  content: string | { type: string; text?: string }[];
}

const textOf = ({ content }: Said) =>
  typeof content === 'string' ? content : content.map(({ text = '' }) => text).join('');

/**
 * Returns the stream at once, still empty; timers fill it later, and each run of goOn pushes one
 * piece and books the next run until an end or an abort.
 */
function streamSimple(_model: unknown, { messages }: { messages: Said[] }, options?: { signal?: AbortSignal }) {
  const events = createAssistantMessageEventStream();
  const { chance, heard } = simulation;
  // Called before the stream is returned: it gets the texts of the user's messages, and whether
  // the last message is one of them.
  heard(messages.filter(({ role }) => role === 'user').map(textOf), messages.at(-1)?.role === 'user');
  const partial = {
    ...{ role: 'assistant', api: model.api, provider: model.provider, model: model.id },
    ...{ usage: { ...NOTHING, cost: PRICE }, stopReason: 'stop', timestamp: Date.now() },
    content: [] as AssistantMessage['content'],
  } as AssistantMessage;
  // Once a tool has answered, the last message is no longer the user's, so that answer cannot ask
  // for the tool again.
  const usesTool = messages.at(-1)?.role === 'user' && chance(4) === 0;
  // Counts the pieces of text still to come: with 3, the answer grows to "2 1 0 ".
  let left = 1 + chance(4);
  const end = (reason: 'stop' | 'toolUse') => {
    events.push({ type: 'done', reason, message: { ...partial, stopReason: reason } });
    events.end();
  };
  const goOn = () => {
    // An abort is noticed only when the next timer fires, and what was said so far goes along with
    // the error.
    if (options?.signal?.aborted) {
      events.push({ type: 'error', reason: 'aborted', error: { ...partial, stopReason: 'aborted' } });
      return events.end();
    }
    if (left-- > 0) {
      if (partial.content.length === 0) {
        partial.content.push({ type: 'text', text: '' });
        events.push({ type: 'start', partial });
        events.push({ type: 'text_start', contentIndex: 0, partial });
      }
      // The block is the one inside partial, so adding to it also changes the partial of events
      // pushed before.
      const [block] = partial.content as [{ type: 'text'; text: string }];
      const delta = `${left} `;
      block.text += delta;
      events.push({ type: 'text_delta', contentIndex: 0, delta, partial });
    } else if (usesTool) {
      // The name must be that of the tool in tools.ts.
      partial.content.push({ type: 'toolCall', id: `c${Date.now()}`, name: 'ask_first', arguments: {} });
      return end('toolUse');
    } else return end('stop');
    setTimeout(goOn, 5 + chance(400));
  };
  setTimeout(goOn, 5 + chance(600));
  return events;
}

export const aiModels = async () => ({ streamSimple });
