// Tiered compaction as an extension of Pi. It is built into one file; Pi lends it the model-access library.
import { isContextOverflow } from '@earendil-works/pi-ai';
import type { ExtensionAPI, ExtensionContext } from '@earendil-works/pi-coding-agent';
import { type Message, userMessage } from '@lumivane/ai/messages';
import {
  attachRecords,
  type FoldRecord,
  type PrepareOptions,
  recordsIn,
  TIERED_ENTRY,
  TIERED_NOTICE,
  tieredAgentTools,
  tieredPrepare,
} from '@lumivane/ai/tiered';

export { TIERED_ENTRY, TIERED_NOTICE };

interface PiMessage {
  role: string;
  timestamp: number;
  summary?: string;
}

/** A summary from Pi's own compaction has no content to read, and would vanish in a fold without a trace. */
const readable = (message: PiMessage) =>
  (message.role === 'compactionSummary'
    ? { role: 'user', content: message.summary, timestamp: message.timestamp, lumivane: { nudge: 'summary' } }
    : message) as Message;

/**
 * TIERED_NOTICE in front marks the text as a fold notice, with the details as JSON behind it.
 * Token counts that are undefined drop out of the JSON.
 */
function notify({ ui }: ExtensionContext, phase: string, before?: number, after?: number): void {
  try {
    ui.notify(TIERED_NOTICE + JSON.stringify({ phase, before, after }));
  } catch {
    // The fold matters more than its card.
  }
}

/**
 * The handlers share the three variables below. `session_start` restores the records, `context`
 * folds before each request, `message_end` adds what came since, and `turn_end` notes an overflow
 * for the next request. One call of this function holds the state of one session at a time.
 */
export const tieredExtension = (options: { window?: number }) => (pi: ExtensionAPI) => {
  let records: FoldRecord[] = [];
  /** The history of the latest request, and the messages that have ended since. */
  let history: Message[] = [];
  // Set when a turn fails for lack of room, and used up by the next `context` event, which then
  // forces a fold.
  let hasOverflowed = false;

  const windowOf = ({ model }: ExtensionContext) => options.window || model?.contextWindow || 128_000;

  async function prepare(messages: PiMessage[], context: ExtensionContext, how: PrepareOptions) {
    const { model, modelRegistry } = context;
    // Adds up over all calls of `complete` in one fold. If there was none, both token counts stay
    // 0 and the record carries no usage.
    const usage = { input: 0, output: 0, cost: 0 };
    // The places in `own` must match those in `raw`, because the originals are looked up by index
    // further down. Filtering system messages anywhere later would shift them.
    const own = messages.filter(({ role }) => role !== 'system');
    history = attachRecords(own.map(readable), records);
    const { view, raw, blocks, committed } = await tieredPrepare(history, {
      ...how,
      window: windowOf(context),
      maxOutput: model?.maxTokens,
      onAuto: (...notice) => notify(context, ...notice),
      async complete({ system, prompt, ...limits }) {
        if (!model) throw new Error('no model');
        const request = { systemPrompt: system, messages: [userMessage(prompt)] };
        const reply = await modelRegistry.streamSimple(model, request, limits).result();
        // Cached tokens count as input too: 100 new, 900 read from the cache and 50 written to it
        // make 1050.
        usage.input += reply.usage.input + reply.usage.cacheRead + reply.usage.cacheWrite;
        usage.output += reply.usage.output;
        usage.cost += reply.usage.cost.total;
        return reply;
      },
    });
    if (committed) {
      // The record points at the last message there was: with 40 messages `at` is 39. It goes into
      // memory for the next request and into the session, where `session_start` finds it again.
      const at = raw.length - 1;
      records.push({ at, atTs: raw[at]!.timestamp, blocks, ...(usage.input + usage.output > 0 && { usage }) });
      pi.appendEntry(TIERED_ENTRY, records.at(-1));
    }
    history = raw;
    // Pi knows its messages by identity, so it gets them back in place of our marked copies.
    const originals = new Map(raw.map((copy, at) => [copy, own[at] as Message]));
    // Messages that the fold itself made have no original and go out as they are.
    return { committed, messages: view.map((message) => originals.get(message) ?? message) };
  }

  // Read at the time of a tool call, so the tools see the present `history` and not the one at
  // registration.
  const now = (_signal: unknown, _update: unknown, context: ExtensionContext) => ({
    history,
    window: windowOf(context),
  });
  for (const tool of tieredAgentTools(now)) pi.registerTool(tool);

  pi.on('session_start', (_, { sessionManager }) => {
    records = recordsIn(sessionManager.getBranch());
  });

  pi.on('message_end', ({ message }) => {
    // Makes a new array, since `history` may be the very one that `tieredPrepare` returned.
    if (message.role !== 'system') history = [...history, readable(message)];
  });

  pi.on('context', async ({ messages }, context) => {
    const force = hasOverflowed;
    hasOverflowed = false;
    // A failed fold must not stop the request: the error is swallowed, and the handler returns
    // nothing in place of a message list.
    const prepared = await prepare(messages, context, { force, signal: context.signal }).catch(() => undefined);
    return prepared && { messages: prepared.messages };
  });

  pi.on('turn_end', ({ message }, { model }) => {
    if (message.role === 'assistant' && message.stopReason === 'error')
      hasOverflowed ||= isContextOverflow(message, model?.contextWindow);
  });

  // Pi's own compaction is cancelled on every path. A manual one forces a fold instead, whose
  // messages are not used here; its record takes effect at the next `context` event.
  pi.on('session_before_compact', async ({ reason, signal }, context) => {
    if (reason !== 'manual') return { cancel: true };
    try {
      const { messages } = context.sessionManager.buildSessionProjection();
      if (!(await prepare(messages, context, { force: true, signal })).committed) notify(context, 'none');
    } catch {
      notify(context, 'failed');
    }
    return { cancel: true };
  });
};

export default function entry(pi: ExtensionAPI): void {
  // An unset variable gives NaN, which like zero or a negative number leaves the window to the
  // model.
  const window = Number(process.env.LUMIVANE_TIERED_WINDOW);
  tieredExtension(Number.isFinite(window) && window > 0 ? { window } : {})(pi);
}
