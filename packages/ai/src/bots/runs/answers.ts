import type { BotChatCard, BotRun, RunPause } from '@lumivane/core/bots';
import type { PauseResolution } from '../ports/index.ts';
import { secretFillNote } from '../proposals/index.ts';
import { callTexts } from './texts.ts';
import type { OwnerAnswer } from './types.ts';

/** What an answer means for the call that waits. Nothing for a choice that the card doesn't offer. */
export function resolutionOf(card: BotChatCard, answer: OwnerAnswer): PauseResolution | undefined {
  const { choice, ruleBots } = answer;
  switch (card.kind) {
    case 'approval':
      if (!(card.choices as string[]).includes(choice)) return undefined;
      if (choice === 'deny') return { kind: 'deny' };
      if (choice === 'once') return { kind: 'allow' };
      return { kind: 'allow', grant: choice as 'chat' | 'always', ...(ruleBots && { ruleBots }) };
    case 'computer': {
      const text = choice === 'done' ? callTexts.screenDone() : callTexts.screenSkipped();
      return choice === 'done' || choice === 'skipped' ? { kind: 'result', text } : undefined;
    }
    case 'secret':
      // Until the field has been filled. Should the application die over it, the screen is gone too.
      return { kind: 'result', text: secretFillNote(choice === 'done' ? 'failed' : 'skipped', card) };
    case 'uncertain':
      return choice === 'continue' ? { kind: 'result', text: callTexts.uncertain(), isError: true } : undefined;
    default: {
      const { fill: _never, ...stored } = answer;
      return { kind: 'proposal', answer: stored };
    }
  }
}

function closedStatus({ kind }: BotChatCard, choice: string): string {
  if (kind === 'approval') return choice === 'deny' ? 'denied' : 'allowed';
  if (kind === 'uncertain') return 'checked';
  return choice === 'skipped' || choice === 'skip' ? 'skipped' : 'answered';
}

/** How the card changes with its answer. */
export const answerPatch = (card: BotChatCard, { choice, by, answers }: OwnerAnswer): Record<string, unknown> => ({
  status: closedStatus(card, choice),
  choice,
  decidedBy: by,
  ...(answers !== undefined && { answers }),
});

export const isScreenPause = ({ kind }: RunPause): boolean => kind === 'takeover' || kind === 'secret';

/** What becomes of a call whose time is up. */
export const expiryOf = (pause: RunPause): PauseResolution =>
  isScreenPause(pause) ? { kind: 'result', text: callTexts.screenExpired(), isError: true } : { kind: 'expired' };

export const expiryPatch = ({ kind }: RunPause): Record<string, unknown> =>
  kind === 'approval' ? { status: 'expired', decidedBy: 'timeout' } : { status: 'expired' };

export const withPause = (run: BotRun, pause: RunPause | undefined): BotRun => {
  const { pause: _old, ...rest } = run;
  return pause ? { ...rest, pause } : rest;
};
