import { mt } from '@lumivane/core/i18n';
import type { CallRecord, RoundEnd } from '@lumivane/core/music';
import {
  type AssistantMessage,
  type Message,
  type ToolResultMessage,
  textOf,
  toolCallsOf,
} from '../../messages/index.ts';
import type { HarnessEngine, MusicHarnessOpts } from './ports.ts';
import { createSight } from './sight.ts';
import { createStage, messageOf } from './stage.ts';

export interface Round {
  message: AssistantMessage;
  toolResults: readonly ToolResultMessage[];
  /** The whole conversation, as the next request sends it if nobody says anything. */
  messages?: readonly Message[];
}

export interface RoundOutcome {
  /** With `none` the general rules decide. */
  action: 'continue' | 'end' | 'none';
  /** What the model is to be told before it goes on. */
  nudge?: string;
  stop?: string;
  stageDone?: boolean;
}

export type MusicHarness = ReturnType<typeof createMusicHarness>;

const MAX_NUDGES = 2;
const NONE: RoundOutcome = { action: 'none' };

function stopReminder(reason: string): string {
  return mt(
    `【宿主】这一阶段先停在这里，等用户决定${reason && `（${reason}）`}。用一两句话告诉用户现在的情况，不要再调用工具。`,
    `[host] This stage pauses here for the user to decide${reason && ` (${reason})`}. Tell the user where things stand in a sentence or two; do not call more tools.`,
  );
}

function callsOf({ message, toolResults }: Round): CallRecord[] {
  const calls = new Map(toolCallsOf(message).map((call) => [call.id, call]));
  return toolResults.map(({ toolCallId: id, toolName, isError }) => {
    const call = calls.get(id);
    const args: Record<string, unknown> = call?.arguments ?? {};
    return {
      ...{ id, args, ok: !isError },
      name: toolName || call?.name || '',
      ...(typeof args.action === 'string' && { action: args.action }),
    };
  });
}

/**
 * Lets the engine's stages steer a conversation beside a song: which tools are declared, what each request carries, what
 * of a reply the model sees, and whether a round is the last. An engine that fails only leaves its part out.
 */
export function createMusicHarness<Engine extends HarnessEngine>(opts: MusicHarnessOpts<Engine>) {
  const { client, project, turn, log = () => {} } = opts;
  const say = (line: string) => log(`harness: ${line}`);
  const roundId = () => `${turn()}-${seq}`;
  const stage = createStage(opts, say, () => sight.stageBegun());
  const sight = createSight(opts, stage, roundId, say);
  const { state, sync, recent, declared } = stage;
  const { beforeRequest, takeAudio } = sight;
  let lastTurn: string | undefined;
  /** Of the present turn. */
  let worked = false;
  let stopped = false;
  let rounded = false;
  let nudges = 0;
  let seq = 0;

  function rotate(): void {
    const id = turn();
    if (id === lastTurn) return;
    lastTurn = id;
    worked = false;
    stopped = false;
    rounded = false;
    nudges = 0;
  }

  /** Notes that this turn works on the song. */
  function touched(): void {
    rotate();
    worked = true;
    stage.touched();
    sight.forget();
  }

  /** What the model sees of a tool's reply. */
  const view: typeof sight.view = (...call) => {
    touched();
    return sight.view(...call);
  };

  function outcomeOf({ ok, decision, note }: RoundEnd, hasCalls: boolean): RoundOutcome {
    if (!ok || !decision) return NONE;
    const nudge = note?.text ? { nudge: note.text } : {};
    if (decision.decision === 'stage_done') {
      stage.ended();
      sight.forget();
      // Some providers refuse another request after a reply that nothing has answered.
      const isOver = !hasCalls && !note?.text;
      return isOver ? { action: 'end', stageDone: true } : { action: 'continue', stageDone: true, ...nudge };
    }
    if (decision.decision === 'stop') {
      const stop = decision.reason || decision.message || '';
      if (stopped) return { action: 'end', stop };
      stopped = true;
      return { action: 'continue', stop, nudge: stopReminder(stop) };
    }
    if (!note?.text) return NONE;
    if (hasCalls) return { action: 'continue', ...nudge };
    if (note.kind !== 'nudge' || nudges >= MAX_NUDGES) return NONE;
    nudges++;
    return { action: 'continue', ...nudge };
  }

  /** Decides after a reply and its calls whether the agent goes on. */
  async function afterRound(round: Round): Promise<RoundOutcome> {
    const { message, toolResults, messages } = round;
    seq++;
    rotate();
    sight.roundEnded(toolResults);
    if (!worked) return NONE;
    try {
      const { active, stage: name } = await sync();
      if (!active || !name) return NONE;
      const reset = !rounded;
      rounded = true;
      const ending = client(async (engine) =>
        (await project(engine)).roundEnd(name, roundId(), callsOf(round), {
          text: textOf(message, ''),
          reset,
        }),
      );
      if (messages && toolResults.length > 0) sight.prepareAhead(messages);
      return outcomeOf(await ending, toolResults.length > 0);
    } catch (error) {
      say(`round_end failed: ${messageOf(error)}`);
      return NONE;
    }
  }

  return { state, sync, recent, beforeRequest, declared, view, touched, afterRound, takeAudio };
}
