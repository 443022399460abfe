import type { CatchUp } from '@lumivane/core/channels';
import type { ChatSession, TurnNotes } from '../types.ts';
import type { ChatEvent } from './kinds.ts';
import { planOf } from './plan.ts';
import { endedMeanwhile } from './turn-end.ts';

/** A shell's conversation that was saved in mid-work, with all that has happened before the application ended. */
export function caughtUp(saved: ChatSession, { events, bg, last }: CatchUp): ChatSession {
  let session: ChatSession = { ...saved, running: true };
  let notes: TurnNotes = {};
  // A turn that a crash has cut short is closed in the journal too, but its answer never ended.
  let isWhole = saved.messages.at(-1)?.usage !== undefined;
  for (const event of events as ChatEvent[]) {
    if (event.type === 'done') {
      session = endedMeanwhile(session, !isWhole, notes.withheld);
      notes = {};
      continue;
    }
    if (event.type === 'assistant_end') isWhole = event.stopReason !== 'aborted';
    if (event.type === 'injected' || event.type === 'delta' || event.type === 'tool_start') isWhole = false;
    if (event.type === 'shell_turn') session.running = true;
    const { turn, next: _, ...fields } = planOf(session, event, notes);
    Object.assign(notes, turn);
    session = { ...session, ...fields };
  }
  return { ...(session.running ? endedMeanwhile(session, true) : session), bg, turnOpen: bg && last };
}
