// The way out of a request: every event passes here, in the order in which it was made.
import type { KvEvent } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Send } from '../adapter/index.ts';
import { createCoalescer } from './coalescer.ts';
import type { PromptOpts } from './ports.ts';

const BATCH_MS = 40;

/** These give a continuation a message of its own. */
const FOLLOW_SHOWN = new Set<KvEvent['type']>([
  ...(['delta', 'thinking', 'thinking_delta', 'tool_start', 'tool_out', 'tool_result', 'error'] as const),
  ...(['plan_delta', 'plan', 'ask_user', 'reconnecting'] as const),
]);

export type Exit = ReturnType<typeof createExit>;

/** `deliver` numbers an event and hands it to the chat. `harness` follows the session that the shell reports. */
export function createExit(
  { harness, follow }: Pick<PromptOpts, 'harness' | 'follow'>,
  deliver: Send,
  stop: AbortSignal,
) {
  const { push, flush } = createCoalescer(deliver, { ms: BATCH_MS });
  const openTools = new Map<string, string>();
  let background: Extract<KvEvent, { type: 'bg_tasks' }> | undefined;
  /** The queued message whose turn it is. */
  let msg = '';
  let isUnannounced = Boolean(follow);
  /** Nothing of this turn's answer has been shown. */
  let isSilent = true;
  let hasWarned = false;

  function closeTools(): void {
    for (const [id, name] of openTools) push({ type: 'tool_end', id, name, isError: true, detail: tx('已中止') });
    openTools.clear();
  }

  /** What a turn gets as its `Send`. */
  function send(event: KvEvent): void {
    if (event.type === 'done') return;
    // A shell that is interrupted reports a failure, which is none for the user.
    if (event.type === 'error' && stop.aborted) return;
    if (isUnannounced && FOLLOW_SHOWN.has(event.type)) {
      isUnannounced = false;
      push({ type: 'shell_turn', msg: true });
    }
    if (event.type === 'harness_session') harness.session = event.id || undefined;
    else if (event.type === 'bg_tasks') background = event;
    else if (event.type === 'tool_start') openTools.set(event.id, event.name);
    else if (event.type === 'tool_end') openTools.delete(event.id);
    else if (event.type === 'assistant_end' && stop.aborted) closeTools();

    if (event.type === 'harness_head' && !event.compact && msg) push({ ...event, msg });
    else if (event.type === 'rate_limits') push({ ...event, shell: event.shell ?? harness.shell });
    else push(event);
    // The first words, for which the user waits, don't wait for more to join them.
    if (isSilent && (event.type === 'delta' || event.type === 'thinking_delta')) {
      isSilent = false;
      flush();
    }
  }

  return {
    ...{ send, closeTools, flush },
    /** Without the rules of `send`. */
    push,

    beginQueued(id: string): void {
      msg = id;
      isUnannounced = false;
      isSilent = true;
      push({ type: 'injected', id });
    },

    warnShared(others: number): void {
      if (!hasWarned) push({ type: 'shared_root', others });
      hasWarned = true;
    },

    done(): void {
      push({ type: 'done' });
      // The window folds its bar of background tasks at `done`, though they run on.
      if (background?.tasks.length) push(background);
    },
  };
}
