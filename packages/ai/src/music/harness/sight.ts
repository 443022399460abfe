import type { ListeningClip } from '@lumivane/core/music';
import { clipsLabel } from '../../listening/index.ts';
import { type Block, blocksOf, type Message, type ToolResultMessage, textOf } from '../../messages/index.ts';
import { Ahead } from './ahead.ts';
import { applyHistoryView, toNeutral } from './neutral.ts';
import { Outgoing } from './outgoing.ts';
import type { HarnessEngine, HarnessProject, MusicHarnessOpts } from './ports.ts';
import { messageOf, type Stage } from './stage.ts';

const textBlock = (text: string): Block => ({ type: 'text', text });

/** What the model gets to see: what each request carries, and what of a tool's reply. */
export function createSight<Engine extends HarnessEngine>(
  opts: MusicHarnessOpts<Engine>,
  stage: Stage,
  roundId: () => string,
  say: (line: string) => void,
) {
  const { client, project, slim } = opts;
  const { state } = stage;
  const compact = new Ahead<Awaited<ReturnType<HarnessProject['compactL0']>>>();
  const request = new Ahead<Awaited<ReturnType<typeof prepareRequest>>>();
  let expected: readonly Message[] = [];

  /** Calls whose replies hold full descriptions of tools, until a compaction takes one away. */
  const described = new Set<string>();
  let specsStale = false;
  let heard: { id: string; clips: readonly ListeningClip[] } | undefined;
  let sent = { secs: 0, clips: 0, bytes: 0 };

  /** A step of a request that may fail without harm, unless the request itself is given up. */
  async function attempt(name: string, signal: AbortSignal | undefined, step: () => Promise<void>): Promise<void> {
    try {
      await step();
    } catch (error) {
      signal?.throwIfAborted();
      say(`${name} failed: ${messageOf(error)}`);
    }
  }

  async function attachClips(out: Outgoing): Promise<void> {
    const { clips, audio } = opts;
    if (!heard || !clips || !audio?.()) return;
    const { id, clips: listen } = heard;
    const at = out.messages.findLastIndex(({ role }) => role === 'user');
    const isThere = out.messages.some((message) => message.role === 'toolResult' && message.toolCallId === id);
    if (at < 0 || !isThere) return;
    const found = await clips(listen);
    const { blocks, seconds, bytes } = found;
    if (blocks.length === 0) return;
    const message = out.messages[at]!;
    out.replace(at, { ...message, content: [...blocksOf(message), clipsLabel(found), ...blocks] } as Message);
    sent = { secs: seconds, clips: blocks.length, bytes };
    say(`audio attached: ${blocks.length} clips, ${seconds.toFixed(1)} s, ${bytes} bytes`);
  }

  /** At the very end, so that all before it stays as the provider has cached it. */
  async function attachCompact(out: Outgoing): Promise<void> {
    const last = out.messages.at(-1);
    const isReminder = last?.role === 'user' && last.lumivane?.nudge !== undefined;
    if (!last || (last.role === 'user' && !isReminder)) return;
    const { ok, text, chars, fullChars } = await client(
      async (engine) => compact.take() ?? (await project(engine)).compactL0({ lean: true }),
    );
    if (!ok || !text) return;
    if (isReminder)
      out.replace(out.messages.length - 1, { ...last, content: [...blocksOf(last), textBlock(text)] } as Message);
    else out.append({ role: 'user', content: [{ type: 'text', text }], timestamp: Date.now() });
    say(`compact L0 attached: ${chars}/${fullChars} chars${isReminder ? '' : ' (own message)'}`);
  }

  async function shortenHistory(out: Outgoing): Promise<void> {
    const { neutral, refs } = toNeutral(out.messages);
    if (!neutral.some(({ role }) => role === 'tool')) return;
    const { ok, view } = await client((engine) => engine.historyView(neutral, { keep: state.keep, apply: false }));
    if (!ok || !view) return;
    for (const [at, { results = [] }] of applyHistoryView(neutral, view).entries())
      for (const [place, result] of results.entries()) {
        const from = refs[at]?.[place];
        // A digest keeps only how a text begins: lyrics or settings that were read once would be lost.
        if (result === neutral[at]!.results?.[place] || from === undefined || !result.name.startsWith('tessik_'))
          continue;
        const content = [textBlock(JSON.stringify(result.result))];
        out.replace(from, { ...out.messages[from]!, content } as Message);
      }
  }

  /** The request's own copy of the conversation; null when there is nothing to change. */
  function beforeRequest(messages: readonly Message[], signal?: AbortSignal) {
    const ready = request.take();
    const isExpected = messages.length === expected.length && messages.every((one, at) => one === expected[at]);
    expected = [];
    return isExpected && ready ? ready : prepareRequest(messages, signal);
  }

  async function prepareRequest(messages: readonly Message[], signal?: AbortSignal) {
    if (described.size > 0) {
      const present = new Set(messages.flatMap((message) => (message.role === 'toolResult' ? message.toolCallId : [])));
      if (!described.isSubsetOf(present)) {
        specsStale = true;
        described.clear();
      }
    }
    await stage.recent();
    const out = new Outgoing(messages);
    const system = messages.findIndex(({ role }) => role === 'system');
    if (state.active && state.stageText && system >= 0) {
      const content = `${textOf(messages[system]!)}\n\n${state.stageText}`;
      out.replace(system, { ...messages[system]!, content } as Message);
    }
    await attempt('audio', signal, () => attachClips(out));
    if (state.active && slim()) await attempt('compact L0', signal, () => attachCompact(out));
    await attempt('history view', signal, () => shortenHistory(out));
    return out.changed.size > 0 ? { messages: out.messages, changed: out.changed } : null;
  }

  return {
    beforeRequest,

    /** What the model sees of a tool's reply. */
    async view(tool: string, args: Record<string, unknown>, reply: unknown, callId?: string): Promise<unknown> {
      try {
        const isRefresh = specsStale;
        const shown = await client(async (engine) => {
          const song = await project(engine);
          stage.askAhead(song);
          if (state.active && slim()) compact.ask(song.compactL0({ lean: true }));
          return engine.view(tool, reply, {
            args: { ...args, ...(isRefresh && { refresh: true }) },
            round: roundId(),
            project: song.handle,
            ...(slim() && { lean: true }),
          });
        });
        if (!shown.ok) return reply;
        if (isRefresh) specsStale = false;
        if (callId && (tool === 'tessik_describe' || shown.healed)) described.add(callId);
        if (callId && shown.attach?.length) heard = { id: callId, clips: shown.attach };
        return 'forModel' in shown ? shown.forModel : reply;
      } catch (error) {
        say(`view failed: ${messageOf(error)}`);
        return reply;
      }
    },

    /** With a new stage all tools are described anew. */
    stageBegun(): void {
      described.clear();
      specsStale = false;
    },
    /** What was prepared ahead no longer holds. */
    forget(): void {
      compact.forget();
      request.forget();
    },
    /** Clips are heard in the request after their call, and in no later one. */
    roundEnded(results: readonly ToolResultMessage[]): void {
      if (!results.some(({ toolCallId }) => toolCallId === heard?.id)) heard = undefined;
    },
    /** Prepares the next request, should nobody say anything before it. */
    prepareAhead(messages: readonly Message[]): void {
      if (heard) return;
      expected = [...messages];
      request.ask(prepareRequest(expected));
    },
    /** The audio that the last request has carried, told once. */
    takeAudio() {
      const taken = sent;
      sent = { secs: 0, clips: 0, bytes: 0 };
      return taken;
    },
  };
}
