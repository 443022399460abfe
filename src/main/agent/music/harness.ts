import type { AgentTool, AgentTurnContext, AgentTurnDecision } from '@earendil-works/pi-agent-core';
import { hearsAudio } from '@lumivane/ai/hearing';
import { isInterrupted, type Message, textOf, userMessage } from '@lumivane/ai/messages';
import { createMusicHarness, type MusicHarness } from '@lumivane/ai/music';
import type { Loop } from '@lumivane/ai/turn';
import type { AgentEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { getLang } from '@lumivane/core/i18n';
import type { EngineClient } from '@lumivane/tessik-client/client';
import { alog, configs } from '../../guard/index.ts';
import { withMainClient } from '../../music/index.ts';
import { clipBlocks } from './clips.ts';
import { musicOf, musicTurnOf } from './project.ts';
import type { ClientRunner } from './specs.ts';
import { inTime, projectOf } from './tools.ts';

/** The engine answers the harness at once; so long a request to the model waits for one that hangs. */
const PATIENCE_MS = 3000;
/** After that it is not waited for again until it has had time to recover. */
const REST_MS = 20_000;

/** Whether requests are kept small. Off, they are as long as they once were, which tells a fault of one from the other. */
export const musicSlimOn = (): boolean => process.env.JX_MUSIC_SLIM !== '0';

/** Runs on the engine's client, but waits only once for an engine that doesn't answer. */
export function patient(run: ClientRunner, limit = PATIENCE_MS, rest = REST_MS): ClientRunner {
  let restsUntil = 0;
  return async (use) => {
    if (performance.now() < restsUntil) throw new Error('The music engine is left alone for a moment');
    let isDone = false;
    const done = run(use).finally(() => {
      isDone = true;
    });
    try {
      return await inTime(done, limit);
    } catch (error) {
      if (!isDone) restsUntil = performance.now() + rest;
      throw error;
    }
  };
}

const client = patient(withMainClient);

interface Entry {
  path: string;
  harness: MusicHarness;
  /** All tools that the conversation has, of which a stage declares some. */
  tools: AgentTool[];
  /** The model of the present request takes sound. */
  hears: boolean;
}

const entries = new ChatMap<Entry>();

/** Only the application's own loop is steered; Dudor and the hub's shells have loops of their own. */
const isBuiltIn = (sid: string) => !['pro', 'harness'].includes(configs.get(sid)?.engine ?? 'flash');

function entryOf(sid: string): Entry | undefined {
  const music = isBuiltIn(sid) ? musicOf(sid) : null;
  if (!music) return undefined;
  const { open, dir } = music;
  const known = entries.get(sid);
  if (known?.path === open.path) return known;
  const harness = createMusicHarness<EngineClient>({
    client,
    project: (engine) => projectOf(engine, open),
    lang: () => (getLang() === 'zh' ? 'zh' : 'en'),
    turn: () => musicTurnOf(sid),
    audio: () => entry.hears && configs.get(sid)?.audio !== false,
    clips: (listen) => clipBlocks(dir, listen),
    slim: musicSlimOn,
    log: (line) => alog(sid, 'music', line),
  });
  const entry: Entry = { path: open.path, harness, tools: [], hears: false };
  entries.set(sid, entry);
  return entry;
}

export const musicHarnessOf = (sid: string): MusicHarness | undefined => entryOf(sid)?.harness;
export const forgetMusicHarness = (sid: string): void => void entries.delete(sid);

/** The tools with which a turn begins, out of all that the conversation has. */
export async function stageTools(sid: string, tools: AgentTool[]): Promise<AgentTool[]> {
  const entry = entryOf(sid);
  if (!entry || !tools.some(({ name }) => name.startsWith('tessik_'))) return tools;
  entry.tools = tools;
  await entry.harness.sync();
  return entry.harness.declared(tools) ?? tools;
}

/** How the stages of a song steer a conversation's loop. All of it does nothing in a conversation without a song. */
export const musicSteering = (sid: string, loopOf: () => Loop, emit: (event: AgentEvent) => void) => ({
  async nextTools(present: readonly AgentTool[]): Promise<AgentTool[] | undefined> {
    const entry = entryOf(sid);
    if (!entry || entry.tools.length === 0) return undefined;
    await entry.harness.recent();
    const tools = entry.harness.declared(entry.tools) ?? entry.tools;
    const isSame = tools.length === present.length && tools.every((tool, index) => tool === present[index]);
    return isSame ? undefined : tools;
  },

  async view(messages: readonly Message[], signal?: AbortSignal): Promise<Message[] | null> {
    const entry = entryOf(sid);
    if (!entry) return null;
    entry.hears = hearsAudio(loopOf().agent.state.model);
    return (await entry.harness.beforeRequest(messages, signal))?.messages ?? null;
  },

  audioSecs: () => entries.get(sid)?.harness.takeAudio().secs ?? 0,

  async finishTurn(
    { message, toolResults, context }: Pick<AgentTurnContext, 'message' | 'toolResults' | 'context'>,
    signal?: AbortSignal,
  ): Promise<AgentTurnDecision | undefined> {
    const harness = entryOf(sid)?.harness;
    const isCut = isInterrupted(message) || message.stopReason === 'error' || message.stopReason === 'aborted';
    if (!harness || isCut || loopOf().pending()) return undefined;
    const {
      action,
      nudge,
      stop = '',
    } = await harness.afterRound({
      message,
      toolResults,
      messages: context.messages,
    });
    if (action === 'none' || signal?.aborted) return undefined;
    if (action === 'end') {
      alog(sid, 'music-round-stop', stop);
      return { action };
    }
    // The next reply stands in the same answer.
    if (toolResults.length === 0 && textOf(message)) emit({ type: 'delta', text: '\n\n' });
    if (nudge) loopOf().agent.steer(userMessage(nudge, [], { nudge: 'round' }));
    return { action };
  },
});
