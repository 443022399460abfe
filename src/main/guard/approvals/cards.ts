import type { CardAnswer, PermCard } from '@lumivane/ai/guard';
import type { Approval, Decision, PendingApproval } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { tx } from '@lumivane/core/i18n';
import type { AppWindow } from '@lumivane/runtime';
import { callAtWork } from './calls.ts';

/** Without one a card goes to the library windows, also to those that open later. */
export type CardWindow = Pick<AppWindow, 'id' | 'role' | 'isDestroyed' | 'send' | 'on'> | null | undefined;

export type Question = Pick<Approval, 'title' | 'detail' | 'options' | 'cancel' | 'widening' | 'input' | 'plan'>;

interface CardPorts {
  show(window: NonNullable<CardWindow>, sid: string, id: number, card: Approval): void;
  /** Where a card goes when its own window is gone, or a phone's, whose user may not be allowed to answer. */
  libraryWindows(): NonNullable<CardWindow>[];
  /** The phones get every card: their users may be away from the computer that asks. */
  phones(): NonNullable<CardWindow>[];
  /** Why no phone may allow a card that waits, if so. */
  computerOnly?(id: number): string | undefined;
  /** Whether what the user has allowed for the whole conversation doesn't count just now. */
  isDistrusted?(sid: string): boolean;
  /** Calls back when the window closes, and gives what ends that. */
  onGone(window: NonNullable<CardWindow>, gone: () => void): () => void;
  /** Closes the card in every window. */
  settled(id: number, decision: Decision): void;
  /** Hears of all conversations in which everything is allowed, whenever that changes. */
  trustChanged(sids: string[]): void;
}

interface Answer {
  decision: Decision;
  value?: string;
}

interface Waiting {
  window: CardWindow;
  sid: string;
  card: Approval;
  complete(answer: Answer): void;
}

const KEPT_DECISIONS = 500;

const isDecision = (value: unknown): value is Decision =>
  value === 'allow' || value === 'deny' || value === 'allowAll' || value === 'allowRule';

/** The cards that wait for the user. Aborting an operation's signal withdraws its card, which counts as `deny`. */
export function createCards(ports: CardPorts) {
  const { show, libraryWindows, phones, onGone, settled, trustChanged } = ports;
  const waiting = new Map<number, Waiting>();
  const trusted = new ChatMap<true>();
  const isTrusted = (sid: string) => trusted.has(sid) && !ports.isDistrusted?.(sid);
  /** What became of the latest cards. */
  const decisions = new Map<number, Decision>();
  /** By conversation, how long its cards have waited for the user. */
  const waits = new ChatMap<number>();
  let lastId = 0;

  /** The card as a page gets it: only the turn's own may take it into the conversation. */
  function cardFor(page: CardWindow, id: number, { window: owner, sid, card }: Waiting): Approval {
    // A phone that may not answer it is not believed either what was answered.
    const isWitness = owner?.role === 'phone' && ports.isDistrusted?.(sid) && page?.id === libraryWindows()[0]?.id;
    const elsewhere = owner && !owner.isDestroyed() && owner.id !== page?.id && !isWitness;
    const computerOnly = page?.role === 'phone' && ports.computerOnly?.(id);
    return { ...card, ...(elsewhere && { elsewhere }), ...(computerOnly && { computerOnly }) };
  }

  function settle(id: number, decision: Decision): void {
    decisions.set(id, decision);
    decisions.delete(id - KEPT_DECISIONS);
    settled(id, decision);
  }

  function ask(window: CardWindow, sid: string, asked: Approval, signal?: AbortSignal): Promise<Answer> {
    if (signal?.aborted) return Promise.resolve({ decision: 'deny' });
    const call = asked.call ?? callAtWork();
    const card = { ...asked, ...(call && { call }) };
    const id = ++lastId;
    const { promise, resolve } = Promise.withResolvers<Answer>();
    const shownAt = Date.now();
    const stopWatching = window && !window.isDestroyed() ? onGone(window, passOn) : undefined;
    function complete(answer: Answer): void {
      waiting.delete(id);
      waits.set(sid, (waits.get(sid) ?? 0) + Date.now() - shownAt);
      stopWatching?.();
      signal?.removeEventListener('abort', withdraw);
      resolve(answer);
    }
    function withdraw(): void {
      complete({ decision: 'deny' });
      // A decision as the reason means that the same question was answered so in another window.
      settle(id, isDecision(signal?.reason) ? signal.reason : 'deny');
    }
    /** The others follow the turn of a closed window, and may never have heard of it. */
    function passOn(): void {
      if (waiting.has(id)) for (const one of libraryWindows()) show(one, sid, id, card);
    }
    const one = { window, sid, card, complete };
    waiting.set(id, one);
    signal?.addEventListener('abort', withdraw);
    const own = window && !window.isDestroyed() ? [window] : [];
    const others = own[0] && own[0].role !== 'phone' ? [] : libraryWindows();
    for (const page of new Set([...own, ...others, ...phones()])) show(page, sid, id, cardFor(page, id, one));
    return promise;
  }

  /** The decision as it was clicked, for callers that keep their own trust. */
  const askDecision = async (window: CardWindow, sid: string, card: Approval, signal?: AbortSignal) =>
    (await ask(window, sid, card, signal)).decision;

  async function askTrusting(window: CardWindow, sid: string, card: Approval, signal?: AbortSignal) {
    const answer = await ask(window, sid, card, signal);
    if (answer.decision === 'allowAll') {
      trusted.set(sid, true);
      trustChanged(trusted.keys());
    }
    return answer;
  }

  const withReason = ({ decision, value }: Answer): CardAnswer =>
    decision === 'deny' && value ? { reason: value } : decision;

  return {
    askDecision,

    /** The same for a card whose refusal tells the model the user's reason. */
    askStep: async (window: CardWindow, sid: string, card: Approval, signal?: AbortSignal): Promise<CardAnswer> =>
      withReason(await ask(window, sid, { ...card, takesReason: true }, signal)),

    /** True without a card once the user has allowed the rest of the conversation. */
    async askApproval(window: CardWindow, sid: string, card: Approval, signal?: AbortSignal): Promise<boolean> {
      if (signal?.aborted) return false;
      return isTrusted(sid) || (await askTrusting(window, sid, card, signal)).decision !== 'deny';
    },

    /** The permission guard's card. */
    async askGate(window: CardWindow, sid: string, gate: PermCard, signal?: AbortSignal): Promise<CardAnswer> {
      const { tool, title, detail, note, rule, worker, call, hard } = gate;
      if (isTrusted(sid) && !hard && !signal?.aborted) return 'allow';
      const shown = { tool, title, detail, note, rule, worker, call, ...(hard && { allLabel: null }) };
      const card = { ...shown, always: true, takesReason: true };
      return withReason(await askTrusting(window, sid, card, signal));
    },

    /** The picked option or the typed text; null when the user cancelled. */
    async askQuestion(window: CardWindow, sid: string, question: Question, signal?: AbortSignal) {
      const card = { ...question, tool: 'question', always: true, allLabel: null };
      const { decision, value } = await ask(window, sid, card, signal);
      return decision === 'deny' ? null : (value ?? null);
    },

    /**
     * An answer from any window. One that is no decision is refused, and the card waits on. Gives the decision that
     * counts: of two windows that answer at once, the first one's.
     */
    answer(id: number, decision: unknown, value?: unknown): Decision {
      if (!isDecision(decision)) throw new Error(tx('不认识的回答'));
      const card = waiting.get(id);
      card?.complete({ decision, value: typeof value === 'string' ? value : undefined });
      const counting = card ? decision : (decisions.get(id) ?? decision);
      settle(id, counting);
      return counting;
    },

    /** A library window also gets the cards whose own window is gone, or their turns would wait out of sight; `ofAll` gives all. */
    pendingFor(asking: CardWindow, ofAll = false): PendingApproval[] {
      const belongs = ({ window }: Waiting) => {
        if (ofAll || asking?.role === 'phone' || window?.id === asking?.id) return true;
        return asking?.role === 'library' && (!window || window.isDestroyed() || window.role === 'phone');
      };
      return [...waiting]
        .filter(([, one]) => belongs(one))
        .map(([id, one]) => ({ sid: one.sid, id, a: cardFor(asking, id, one) }));
    },

    /** Null for a card that no longer waits. */
    approvalInfo(id: number) {
      const one = waiting.get(id);
      if (!one) return null;
      const { tool, detail, title, widening } = one.card;
      return { sid: one.sid, tool, detail, title, ...(widening && { widening }) };
    },

    /** How long the conversation's cards have waited for the user since this was asked last. */
    takeWait(sid: string): number {
      const ms = waits.get(sid) ?? 0;
      waits.delete(sid);
      return ms;
    },

    trustedChats: () => trusted.keys(),

    forgetTrust(sid: string): void {
      if (trusted.delete(sid)) trustChanged(trusted.keys());
    },
  };
}
