/*
 * Takes a waiting run from its stored file through an answer, an expiry or a resume back to work.
 * These three build the next file with answered, store it, then update the card in the chat and
 * launch the run through goOn. The keep and rearm methods only move a screen card's expiry,
 * sharing the held set with the expiry checks. Changes to a run go through the engine's inTurn
 * under its id, and a stop of everything leaves an answered run stored as interrupted instead of
 * launching it.
 */
import type { BotRun, RunId, RunPause } from '@lumivane/core/bots';
import type { PauseResolution, RunFile, StoredAnswer } from '../ports/index.ts';
import { answerPatch, expiryOf, expiryPatch, isScreenPause, resolutionOf, withPause } from './answers.ts';
import { begun, continued, isResumable } from './continuing.ts';
import type { Engine } from './engine.ts';
import { callTexts } from './texts.ts';
import type { AnswerResult, BotRuns, OwnerAnswer, StartedRun } from './types.ts';

/** What a card has at least once a person gives the bot's screen back. */
const REARM_GRACE = 5 * 60_000;

const refused = (why: string): AnswerResult => ({ ok: false, why });

type PauseMembers = Pick<BotRuns, 'answer' | 'expire' | 'keep' | 'rearm' | 'resume' | 'resumable'>;

/**
 * Everything that a run can wait for. An answer is stored in the run's file before anything follows from it: whatever dies
 * afterwards, the next start knows what was allowed, and the ledger whether it was done.
 */
export function createPauses(engine: Engine, isStopped: () => boolean): PauseMembers {
  const { options, records, live, dones, inTurn, say, note } = engine;
  const { clock } = options.ports;
  /** Cards whose expiry is held back. */
  const held = new Set<string>();

  /** The stored run, unless it is at work on something else than to pause on this very card. */
  async function waitingRun(id: RunId, cardId?: string): Promise<RunFile | null> {
    // A run in dones is still at work. If it is pausing on the card in question, its end is
    // awaited so that the file read afterwards is the one it left; without a cardId, whichever
    // card it pauses on will do.
    const pausing = live.get(id)?.pause;
    if (dones.has(id) && (!pausing || (cardId ?? pausing.cardId) !== pausing.cardId)) return null;
    await dones.get(id);
    return records.get(id);
  }

  /** Rejects while the conversation can't be read, as when its disk is away: then the card has to go on waiting. */
  const needConversation = async ({ run }: RunFile): Promise<void> => void (await records.transcript(run));

  // The expiry moment itself already counts as due. A card without expiresAt is never due, nor is
  // one that is held.
  const isDue = ({ expiresAt, cardId }: RunPause) =>
    expiresAt !== undefined && clock.now() >= expiresAt && !held.has(cardId);

  // Launches nothing when the bot is gone or the run is already at work. A file with a checkpoint
  // continues from it, one without starts from the beginning.
  function goOn(file: RunFile): StartedRun | undefined {
    const owner = options.botOf(file.run.botId);
    if (!owner || dones.has(file.run.id)) return undefined;
    return engine.launch(file, owner, file.checkpoint ? continued(engine, file) : begun(engine, file));
  }

  /** The run's file once its card has been answered. Nobody else can answer it from here on. */
  function answered(
    file: RunFile,
    { card, callId }: RunPause,
    given: Pick<StoredAnswer, 'resolution' | 'patch' | 'by'>,
  ): RunFile & { answer: StoredAnswer } {
    // Only builds the new file; the caller has to store it. The pause is taken off the run, so the
    // card and call id live on in the answer.
    const answer: StoredAnswer = { ...given, cardId: card.id, callId, card, at: clock.now() };
    const isLater = isStopped();
    const run: BotRun = { ...withPause(file.run, undefined), status: isLater ? 'interrupted' : 'running' };
    return { ...file, run, answer, reason: isLater ? 'stop-all' : undefined };
  }

  const closeCard = ({ run, answer: { cardId, patch } }: RunFile & { answer: StoredAnswer }) =>
    say(run, { t: 'card_update', cardId, patch });

  async function expireNow(file: RunFile, pause: RunPause): Promise<StartedRun | undefined> {
    // Comes first: if the conversation can't be read, this throws before the stored pause is
    // touched.
    await needConversation(file);
    const next = answered(file, pause, { resolution: expiryOf(pause), patch: expiryPatch(pause), by: 'timeout' });
    await records.put(next);
    await closeCard(next);
    return goOn(next);
  }

  /** Does what the owner's choice asks for besides the call itself. What it throws refuses the answer. */
  async function carryOut(
    { run }: RunFile,
    { card }: RunPause,
    resolution: PauseResolution,
    answer: OwnerAnswer,
  ): Promise<{ resolution: PauseResolution; status?: string }> {
    // A proposal is carried out here, and the text that comes back becomes the call's result.
    if (resolution.kind === 'proposal') {
      const { text, isError } = await options.propose(card, answer, run);
      return { resolution: { kind: 'result', text, ...(isError && { isError }) } };
    }
    // Only a secret card answered "done" with a fill function has more to do. Otherwise the same
    // resolution object is returned, which the caller recognises by identity.
    if (card.kind !== 'secret' || answer.choice !== 'done' || !answer.fill) return { resolution };
    const { status, result } = await answer.fill();
    return { resolution: { kind: 'result', text: result }, status };
  }

  async function answer(given: OwnerAnswer): Promise<AnswerResult> {
    const { runId, cardId, choice, by } = given;
    return inTurn(runId, async () => {
      const file = await waitingRun(runId, cardId);
      // Null has two causes: the run is at work on something else, or no file was found.
      if (!file) return refused(dones.has(runId) ? 'answered' : 'not-found');
      const { run } = file;
      const { pause } = run;
      if (pause?.cardId !== cardId || !['paused', 'interrupted'].includes(run.status)) return refused('answered');
      // An answer that comes too late triggers the expiry itself, without waiting for a timer.
      // While everything is stopped, the late answer is still accepted.
      if (isDue(pause) && !isStopped()) {
        await expireNow(file, pause);
        return refused('expired');
      }
      const patch = answerPatch(pause.card, given);
      // Dropping an uncertain call ends the run through cancelStored rather than answering it.
      if (pause.kind === 'uncertain' && choice === 'drop') {
        return { ok: true, runId, done: engine.cancelStored(file, { ...patch, status: 'dropped' }) };
      }
      const first = resolutionOf(pause.card, given);
      if (!first || !options.botOf(run.botId)) return refused('invalid');

      let next = answered(file, pause, { resolution: first, patch, by });
      await records.put(next);
      try {
        await needConversation(file);
        const { resolution, status } = await carryOut(file, pause, first, given);
        // A different object means that carryOut produced a result, so the file is stored again
        // with that in place of the first resolution.
        if (resolution !== first) {
          next = answered(file, pause, { resolution, patch: { ...patch, ...(status && { status }) }, by });
          await records.keep(next);
        }
      } catch (error) {
        note('bot-answer', run, error);
        // Puts the file back as it was, pause included, so that the owner can answer the card
        // again.
        await records.keep(file);
        return refused(error instanceof Error ? error.message : String(error));
      }
      await closeCard(next);
      if (next.run.status === 'interrupted') await say(run, { t: 'run', status: 'interrupted', reason: 'stop-all' });
      // Asked again, since a stop may have come during the awaits above. Spreading undefined adds
      // nothing, so the answer is then just ok.
      const going = isStopped() ? undefined : goOn(next);
      return { ok: true, ...going };
    });
  }

  /** Changes how long a screen's card waits. */
  const changeExpiry = (
    id: RunId,
    cardId: string,
    change: (pause: RunPause) => RunPause | undefined,
  ): Promise<boolean> =>
    inTurn(id, async () => {
      const file = await waitingRun(id, cardId);
      const pause = file?.run.pause;
      if (file?.run.status !== 'paused' || pause?.cardId !== cardId || !isScreenPause(pause)) return false;
      // The change is made on the freshly read pause; undefined means there is nothing to store,
      // and the caller gets false.
      const next = change(pause);
      if (!next) return false;
      await records.put({ ...file, run: withPause(file.run, next) });
      return true;
    });

  return {
    answer,

    expire: (id, hasWaited = false) =>
      inTurn(id, async () => {
        if (isStopped()) return undefined;
        const file = await waitingRun(id);
        const pause = file?.run.pause;
        if (file?.run.status !== 'paused' || !pause || isStopped()) return undefined;
        // With hasWaited the clock isn't compared, so a card that has an expiry and isn't held
        // counts as over even if now is slightly before expiresAt.
        const isOver = hasWaited && pause.expiresAt !== undefined && !held.has(pause.cardId);
        if (!isOver && !isDue(pause)) return undefined;
        return expireNow(file, pause);
      }),

    keep(id, cardId) {
      // Set before the stored change gets its turn, so an expiry checked in between already finds
      // the card held.
      held.add(cardId);
      // Moves expiresAt to kept, which leaves the card without an expiry. A second call finds no
      // expiresAt and so can't overwrite kept. The held check covers a rearm that came while this
      // one waited.
      return changeExpiry(id, cardId, ({ expiresAt, ...pause }) =>
        held.has(cardId) && expiresAt !== undefined ? { ...pause, kept: expiresAt } : undefined,
      );
    },

    rearm(id, cardId) {
      held.delete(cardId);
      return changeExpiry(id, cardId, ({ kept, ...pause }) => {
        const base = kept ?? pause.expiresAt;
        if (held.has(cardId) || base === undefined) return undefined;
        // The old expiry stands if it is further off than the grace. At 11:58, a kept 12:00
        // becomes 12:03, while a kept 12:30 stays.
        const expiresAt = Math.max(base, clock.now() + REARM_GRACE);
        // Nothing is written when no expiry was kept and the present one already lies beyond the
        // grace.
        return kept === undefined && expiresAt === pause.expiresAt ? undefined : { ...pause, expiresAt };
      });
    },

    resume: (id) =>
      inTurn(id, async () => {
        const file = await waitingRun(id);
        const { run } = file ?? {};
        if (!file || run?.status !== 'interrupted' || run.quarantined || engine.cancelled.has(id)) return undefined;
        if (!options.botOf(run.botId)) return undefined;
        await needConversation(file);
        const { pause } = run;
        // Without a pause there is no card to settle, so the stored file goes on as it is.
        if (!pause) return goOn(file);
        // Only what may already have taken effect leaves a card to an interrupted run.
        const next = answered(file, pause, {
          resolution: { kind: 'result', text: callTexts.uncertain(), isError: true },
          patch: { status: 'checked' },
          by: 'resume',
        });
        await records.put(next);
        await closeCard(next);
        return goOn(next);
      }),

    async resumable(botId) {
      const heads = await records.open({ status: ['interrupted'], ...(botId !== undefined && { botId }) });
      // A run that is at work again may still be stored as interrupted, so those in dones are left
      // out.
      return heads.filter((head) => !dones.has(head.run.id) && isResumable(head)).map(({ run }) => run);
    },
  };
}
