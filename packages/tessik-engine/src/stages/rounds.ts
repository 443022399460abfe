import type { Params, RoundEnd, StageName, Texts } from '@lumivane/core/music';
import type { Song } from '../engine/index.ts';
import { missing } from './prompt.ts';
import { recordOf } from './record.ts';
import { type Production, stageOf } from './status.ts';

/** So many rounds in a row may leave the song as it is, and its stage no nearer to its end. */
const MOST_ROUNDS = 12;
/** By these an agent shows that it works through the stages, and not at something else that the user wants. */
const TAKES_PART: readonly unknown[] = ['start', 'advance', 'prompt'];

interface Turn {
  id: string;
  takesPart: boolean;
  rounds: number;
  stage: StageName;
  /** Changes with all that an agent gets done. */
  trace: string;
  /** The last reminder came at this state. A question to the user needs no second one. */
  remindedAt?: string | undefined;
}

const turnIdOf = (roundId: string) => roundId.slice(0, roundId.lastIndexOf('-'));

/** Decides after each reply of an agent whether it goes on, from what it has called. */
export function createRounds(production: Production, lang: () => keyof Texts) {
  const turns = new WeakMap<Song, Turn>();
  return function roundEnd(song: Song, { roundId, calls, reset }: Omit<Params<'agent.roundEnd'>, 'project'>): RoundEnd {
    const record = recordOf(song);
    if (!record) return { ok: false };
    const { stage } = record;
    const stageCalls = calls.filter(({ name, ok }) => ok && name === 'tessik_stage');
    const trace = `${song.version} ${JSON.stringify(production.failuresOf(song, stage))}`;
    const known = turns.get(song);
    const id = turnIdOf(roundId);
    const goesOn = !reset && known?.id === id;
    const turn: Turn = {
      ...{ id, stage, trace, remindedAt: goesOn ? known.remindedAt : undefined },
      takesPart: (goesOn && known.takesPart) || stageCalls.some(({ action }) => TAKES_PART.includes(action)),
      rounds: goesOn && known.stage === stage && known.trace === trace ? known.rounds + 1 : 1,
    };
    turns.set(song, turn);
    if (stageCalls.some(({ action }) => action === 'advance'))
      return { ok: true, decision: { decision: 'stage_done' } };
    if (!turn.takesPart || record.complete) return { ok: true, decision: { decision: 'continue' } };
    if (turn.rounds > MOST_ROUNDS) {
      const { zh, en } = stageOf(stage).title;
      const reason =
        lang() === 'zh'
          ? `“${zh}”做了 ${MOST_ROUNDS} 轮，没有进展`
          : `“${en}” has seen ${MOST_ROUNDS} rounds without progress`;
      return { ok: true, decision: { decision: 'stop', reason } };
    }
    if (calls.length > 0 || turn.remindedAt === trace) return { ok: true, decision: { decision: 'continue' } };
    turn.remindedAt = trace;
    const open = missing(song, production, lang());
    const text =
      lang() === 'zh'
        ? `【宿主】${open}\n用户要的是整首歌就接着做，检查都过了就用 tessik_stage 的 advance；在等用户决定，或者用户只要到这里，就用一句话说明。`
        : `[host] ${open}\nIf the user wants the whole song, go on, and use advance in tessik_stage once all checks pass. If you wait for the user's decision, or the user wanted just this, say so in a sentence.`;
    return { ok: true, decision: { decision: 'nudge' }, note: { kind: 'nudge', text } };
  };
}
