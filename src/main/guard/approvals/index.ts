import { broadcast, handle, sendTo } from '../../channels/index.ts';
import { onLibraryChosen } from '../../library/index.ts';
import { openWindows, realWindows } from '../../window-list/index.ts';
import { createCards } from './cards.ts';
import { changePermRule, permRules, savePermRules } from './rules.ts';

export { duringCall } from './calls.ts';
export { changePermRule, permRules };

let computerOnly: (id: number) => string | undefined = () => undefined;
/** Phones are told beforehand what they may not allow. */
export function judgeCardsForPhones(judge: typeof computerOnly): void {
  computerOnly = judge;
}

let isDistrusted = (_sid: string): boolean => false;
/** Says in which conversations "allow everything" doesn't count just now. */
export function distrustBy(test: typeof isDistrusted): void {
  isDistrusted = test;
}

const cards = createCards({
  show: (window, sid, id, card) => sendTo(window, 'agent:approve', sid, id, card),
  libraryWindows: realWindows,
  phones: () => openWindows().filter(({ role }) => role === 'phone'),
  computerOnly: (id) => computerOnly(id),
  isDistrusted: (sid) => isDistrusted(sid),
  // The hub withdraws its own card of that window at the same moment, and asks anew.
  onGone: (window, gone) => window.on('closed', () => queueMicrotask(gone)),
  settled: (id, decision) => broadcast('agent:approval-done', id, decision),
  trustChanged: (sids) => broadcast('agent:trust', sids),
});

export const { askApproval, askDecision, askGate, askQuestion, askStep, approvalInfo, takeWait } = cards;

const endings = new Set<(sid: string) => void>();

/** For features that remember what the user has allowed for a whole conversation. */
export const onTrustEnd = (forget: (sid: string) => void): void => void endings.add(forget);

/** The user has chosen a permission level, or the conversation is gone: cards show again. */
export function forgetTrust(sid: string): void {
  cards.forgetTrust(sid);
  for (const forget of endings) forget(sid);
}

export function registerApprovals(): void {
  onLibraryChosen(() => broadcast('agent:trust', cards.trustedChats()));
  handle('agent:approve-result', (_, id, decision, value) => cards.answer(id, decision, value));
  handle('agent:pending-approvals', ({ window }, ofAll) => cards.pendingFor(window, ofAll));
  handle('agent:trusted', (_, end) => {
    if (end !== undefined) forgetTrust(end);
    return cards.trustedChats();
  });
  handle('agent:permRules', (_, update) => {
    if (!update) return permRules();
    return 'op' in update ? changePermRule(update) : savePermRules(update);
  });
}
