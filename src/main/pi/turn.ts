import { once } from 'node:events';
import { type ImageBlock, textOf } from '@lumivane/ai/messages';
import { TIERED_NOTICE } from '@lumivane/ai/tiered';
import type { SteerMode } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { aiErrorEvent } from '../models/index.ts';
import { answerDialog, type DialogHooks, displayOf, failureText, isDialog } from './dialogs.ts';
import type { PiTool } from './launch.ts';
import type { PiProc, PiRecord } from './process.ts';
import { createProgress, joiningPieces, NOTHING_TO_COMPACT, type ProgressHooks } from './progress.ts';

export interface ProHooks extends DialogHooks, ProgressHooks {
  /** A message of the user's has become part of Pi's session. */
  entered(): void;
  log(...parts: unknown[]): void;
}

export interface Words {
  text: string;
  images: ImageBlock[];
}

type Interjection = Words & { id: string };

/** After Pi's agent has settled, an extension may still ask something or begin another run. */
const SETTLE_MS = 300;
/** For how long a stopped Pi may go on before it is ended. */
const ABORT_PATIENCE = 10_000;

const request = (type: string, { text, images }: Words) => ({
  type,
  message: text,
  ...(images.length > 0 && { images }),
});

/** Pi notes the size of a large picture below the words, and expands its own commands. */
const isTaken = (sent: string, entered: string) =>
  entered === sent || entered.startsWith(`${sent}\n\n`) || sent.startsWith('/');

export type PiTurn = ReturnType<typeof createTurn>;

/** One turn. It hears Pi from before its start, so that what extensions show and ask then is not lost. */
export function createTurn(own: ProHooks, tools: PiTool[], stopSignal: AbortSignal) {
  const hooks = { ...own, send: joiningPieces(own.send) };
  const progress = createProgress(hooks);
  const ending = new AbortController();
  /** Withdraws the cards and stops the tools. */
  const signal = AbortSignal.any([stopSignal, ending.signal]);
  const withdrawn = signal.aborted ? Promise.resolve() : once(signal, 'abort');
  const followUps: Interjection[] = [];
  const steered: Interjection[] = [];
  let pi: PiProc | undefined;
  /** Between `agent_start` and `agent_settled`. */
  let inTurn = false;
  /** Pi has told of a run since the last prompt. A short one is read in one go with the prompt's reply. */
  let hasRun = false;
  let dialogs = 0;
  let notice = '';
  let settled: (() => void) | undefined;
  let settling: NodeJS.Timeout | undefined;

  function settleSoon(): void {
    clearTimeout(settling);
    if (!inTurn && dialogs === 0) settling = setTimeout(() => settled?.(), SETTLE_MS);
  }

  async function dialog(asked: PiRecord, from: PiProc): Promise<void> {
    dialogs++;
    clearTimeout(settling);
    // Pi waits no longer than the extension has asked it to, so neither does the card.
    const shown = asked.timeout > 0 ? AbortSignal.any([signal, AbortSignal.timeout(asked.timeout)]) : signal;
    const answered = signal.aborted ? withdrawn : answerDialog(asked, hooks, tools, shown).catch(() => {});
    const answer = await Promise.race([answered, withdrawn]);
    from.write({
      type: 'extension_ui_response',
      id: asked.id,
      ...((!signal.aborted && answer) || { cancelled: true }),
    });
    dialogs--;
    settleSoon();
  }

  function display(event: PiRecord): void {
    const shown = displayOf(event);
    if (shown?.type !== 'ext_notify') {
      if (shown) hooks.send(shown);
    } else if (shown.text.startsWith(TIERED_NOTICE)) progress.onTiered(event.message.slice(TIERED_NOTICE.length));
    else {
      notice = shown.text;
      // A command's notice becomes its reply.
      if (inTurn) hooks.send(shown);
    }
  }

  const failures = new Set<string>();

  function tellFailure(event: PiRecord): void {
    const text = failureText(event);
    const isCommand = event.event === 'command';
    // Without a run of the model's, it becomes the command's reply.
    if (isCommand) notice = text;
    if (failures.has(text) || (isCommand && !hasRun)) return;
    failures.add(text);
    hooks.send({ type: 'ext_notify', text });
  }

  /** Pi would else take up the queued steers as its command ends, or with the next prompt. */
  async function abort(): Promise<void> {
    void pi?.rpc({ type: 'clear_queue' });
    await pi?.rpc({ type: 'abort' });
    await pi?.rpc({ type: 'clear_queue' });
  }

  function hear(event: PiRecord, from: PiProc): void {
    const { type, message } = event;
    if (type === 'extension_ui_request') {
      if (isDialog(event)) void dialog(event, from);
      else display(event);
    } else if (type === 'extension_error') tellFailure(event);
    else if (type === 'agent_start' || type === 'agent_settled') {
      inTurn = type === 'agent_start';
      hasRun = true;
      settleSoon();
      if (inTurn && signal.aborted) void abort();
    } else if (type === 'message_end' && message.role === 'user') {
      hooks.entered();
      const at = steered.findIndex(({ text }) => isTaken(text, textOf(message)));
      if (at >= 0) hooks.send({ type: 'injected', id: steered.splice(at, 1)[0]!.id });
    } else progress.hear(event);
  }

  function reply(text: string): void {
    hooks.send({ type: 'delta', text });
    hooks.send({ type: 'assistant_end', stopReason: 'stop' });
  }

  function fail({ error }: PiRecord): false {
    if (pi!.isRunning() && !signal.aborted) hooks.send(aiErrorEvent(error, hooks.kernel));
    return false;
  }

  /** Both give false when nothing queued is to follow. */
  async function prompt(words: Words): Promise<boolean> {
    notice = '';
    hasRun = false;
    const answer = await pi!.rpc(request('prompt', words));
    if (!answer.success) return fail(answer);
    const isHandled = answer.data?.disposition === 'handled';
    if (isHandled && !hasRun) reply(notice || tx('已执行'));
    if (isHandled || hasRun || signal.aborted) settleSoon();
    // The run that Pi has accepted may be a moment in coming.
    else clearTimeout(settling);
    await Promise.race([new Promise<void>((resolve) => (settled = resolve)), pi!.exited]);
    return true;
  }

  async function compact(customInstructions: string | undefined, tiered: boolean): Promise<boolean> {
    const answer = await pi!.rpc({ type: 'compact', customInstructions });
    const error = String(answer.error ?? '');
    // The tiered extension folds by itself, and has Pi's own compaction cancelled.
    const phase = tiered && /cancel/i.test(error) ? progress.tieredPhase() || 'none' : '';
    if (answer.success || phase === 'done') reply(tx('上下文已压缩'));
    else if (phase === 'failed') return fail(answer);
    else if (NOTHING_TO_COMPACT.test(error) || (phase && !signal.aborted)) reply(tx('对话还很短，不用压缩'));
    else if (/cancel|abort/i.test(error)) reply(tx('压缩已取消'));
    else return fail(answer);
    return true;
  }

  async function converse(first: Words, tiered: boolean): Promise<void> {
    for (let words = first; ; ) {
      const command = /^\/compact(?:\s+(.*))?$/s.exec(words.text.trim());
      const goesOn = await (command ? compact(command[1], tiered) : prompt(words));
      progress.conclude(signal.aborted);
      if (!goesOn || signal.aborted || !pi!.isRunning()) return;
      // A steer that came as the run ended was never taken up.
      if (steered.length > 0) await pi!.rpc({ type: 'clear_queue' });
      followUps.unshift(...steered.splice(0));
      const next = followUps.shift();
      if (!next) return;
      hooks.send({ type: 'injected', id: next.id });
      words = next;
    }
  }

  return {
    hear,
    signal,
    end: (): void => ending.abort(),

    /** Resolves when the turn is over, in whatever way: with the words that a crash of Pi's has left in the chat alone. */
    async run(started: PiProc, words: Words, tiered: boolean): Promise<string> {
      pi = started;
      let stuck: NodeJS.Timeout | undefined;
      function onStop(): void {
        stuck = setTimeout(started.stop, ABORT_PATIENCE);
        void abort().then(settleSoon);
      }
      signal.addEventListener('abort', onStop);
      await converse(words, tiered);
      signal.removeEventListener('abort', onStop);
      clearTimeout(stuck);
      if (started.isRunning() || signal.aborted) return '';
      hooks.send({ type: 'error', message: tx('Dudor 内核意外退出了'), raw: (await started.exited) || undefined });
      return progress.unfinished();
    },

    /** False leaves the message to the caller. */
    async steer(given: Interjection, mode: SteerMode): Promise<boolean> {
      if (signal.aborted) return false;
      const queuedAt = followUps.findIndex(({ id }) => id === given.id);
      if (mode === 'followUp') return queuedAt >= 0 || followUps.push(given) > 0;
      // Pi would accept it, and keep it unanswered until the next prompt.
      if (!inTurn) return false;
      const item = queuedAt >= 0 ? followUps.splice(queuedAt, 1)[0]! : given;
      steered.push(item);
      if ((await pi?.rpc(request('steer', item)))?.success) return true;
      if (steered.includes(item)) steered.splice(steered.indexOf(item), 1);
      if (queuedAt >= 0) followUps.splice(queuedAt, 0, item);
      return false;
    },

    unqueue(id: string): boolean {
      const at = followUps.findIndex((item) => item.id === id);
      return at >= 0 && followUps.splice(at, 1).length > 0;
    },
  };
}
