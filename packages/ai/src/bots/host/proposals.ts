/*
 * Carries out the owner's choice on a bot's card and returns the text that the bot reads as the
 * outcome. A routine proposal is handled first and returns on its own: acceptRoutine stores the
 * routine, and a test run may follow. Skill and bot-update cards change something on 'apply'
 * alone, then go on to the shared answer text at the end. Errors are not caught here, so a failed
 * step reaches the caller instead of an outcome.
 */
import type { BotAvatar, BotChatCard, BotRoutine, BotRun } from '@lumivane/core/bots';
import { mt } from '@lumivane/core/i18n';
import { nextRunAt } from '../../schedules/index.ts';
import { readAvatar } from '../files/index.ts';
import { proposalAnswerText } from '../proposals/index.ts';
import type { OwnerAnswer, ProposalOutcome } from '../runs/index.ts';
import { type VaultState, writeAudit } from './engine.ts';
import { checkBotCard, updateBot } from './placement/creating.ts';
import { startRoutineRun } from './routines/routine-runs.ts';
import { checkRoutine, updateRoutines } from './routines/routines.ts';

/** Creates the proposed routine. The same card gives the same routine, however often it is answered. */
async function acceptRoutine(
  library: VaultState,
  card: BotChatCard & { kind: 'routine-proposal' },
  { by }: OwnerAnswer,
  botId: string,
): Promise<{ routine: BotRoutine; isNew: boolean }> {
  // Derived from the card and not drawn anew, so a second answer finds the first routine: card
  // "c7" gives "rt_c7".
  const id = `rt_${card.id}`;
  const now = library.host.ports.clock.now();
  // The botId comes last, so the bot of the run wins over one that the draft may name.
  const fields = checkRoutine(library, { ...card.draft, botId });
  const routine: BotRoutine = {
    ...fields,
    id,
    created: new Date(now).toISOString(),
    next: nextRunAt(fields.spec, now),
    runs: [],
    ...(card.tags?.includes('after-web') && { afterWeb: true }),
  };
  // Set inside the update, so that the check and the append work on the same list.
  let isNew = false;
  const list = await updateRoutines(library, (old) => {
    isNew = !old.some((other) => other.id === id);
    return isNew ? [...old, routine] : old;
  });
  // A repeated answer creates nothing, so it must not be noted as a creation again.
  if (isNew) await writeAudit(library, { by, k: 'routine', op: 'create', botId, routineId: id });
  // Returns the stored routine, not the one built above, whose runs are empty: propose needs the
  // real runs to see whether a test has begun.
  return { routine: list.find((other) => other.id === id)!, isNew };
}

/** Carries out what the owner accepted on a card, and says what the bot is to read. */
export async function propose(
  library: VaultState,
  card: BotChatCard,
  answer: OwnerAnswer,
  { botId }: BotRun,
): Promise<ProposalOutcome> {
  const { choice, by } = answer;
  if (card.kind === 'routine-proposal') {
    const { name } = card.draft;
    // Any other choice counts as a refusal, and nothing is stored.
    if (choice !== 'create' && choice !== 'create-test')
      return {
        text: mt(
          `主人没有要例行任务「${name}」。别再提同样的。`,
          `Your owner did not want the routine "${name}". Do not propose the same one again.`,
        ),
      };
    const { routine } = await acceptRoutine(library, card, answer, botId);
    // A test entry counts whatever became of it, so answering the card twice does not start a
    // second test.
    const isTested = routine.runs.some(({ test }) => test);
    if (choice === 'create-test' && !isTested) await startRoutineRun(library, routine, { by, test: true });
    return {
      text:
        choice === 'create'
          ? mt(`例行任务「${name}」建好了。`, `The routine "${name}" has been created.`)
          : mt(
              `例行任务「${name}」建好了，正在单独的对话里试跑一次。`,
              `The routine "${name}" has been created, and a test run has started in a chat of its own.`,
            ),
    };
  }
  if (choice === 'apply' && card.kind === 'skill-proposal') {
    const { saveSkill } = library.host.options;
    const { name, description, body } = card;
    if (!saveSkill) return { text: mt('这台电脑存不了技能。', 'This computer can’t save skills.'), isError: true };
    await saveSkill(library.v, { name, description, body });
  }
  if (choice === 'apply' && card.kind === 'bot-update') {
    // A card holds an avatar as text, which has to be read into its own form first. Other fields
    // pass as they are.
    const value: string | BotAvatar | null = card.field === 'avatar' ? readAvatar(card.after) : card.after;
    const patch = checkBotCard({ [card.field]: value });
    await updateBot(library, botId, () => patch);
  }
  // Routine proposals have returned above. Kinds not named here give the bot an empty text.
  const isProposal = card.kind === 'question' || card.kind === 'bot-update' || card.kind === 'skill-proposal';
  return { text: isProposal ? proposalAnswerText(card, answer) : '' };
}
