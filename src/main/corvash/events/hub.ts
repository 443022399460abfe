// The one exit of a hub chat's events and cards: to its owner, and to whoever has subscribed.

import type { CatchUp, KvEvent } from '@lumivane/core/channels';
import { ChatMap } from '@lumivane/core/chat-memory';
import { endingOf } from './interrupted.ts';
import type { Journal } from './journal.ts';

export interface HubOpts<Target> {
  journal: Journal;
  deliver(target: Target, sid: string, event: KvEvent): void;
  alive(target: Target): boolean;
  onGone?(target: Target, gone: () => void): void;
  /** How many command ids a chat remembers. */
  seenMax?: number;
  /** The most events of one catch-up. */
  catchMax?: number;
  /** Hears every event, after the journal and before the targets. */
  tap?(sid: string, event: KvEvent): void;
  onPending?(sid: string): void;
  onSettled?(sid: string): void;
}

interface Question<Target> {
  /** Those who were given a card. */
  tried: Set<Target>;
  /** Withdraws a target's card. */
  kids: Map<Target, AbortController>;
  present(target: Target): void;
  cancel(): void;
}

interface Chat<Target> {
  owner?: Target;
  subscribers: Set<Target>;
  questions: Set<Question<Target>>;
  seen: Set<string>;
  /** The highest number in this run; the journal lacks those of `tool_out`. */
  emitted?: number;
  /** Not read from the journal: no task outlives the application. */
  bg?: CatchUp['bg'];
}

export type Hub<Target extends object> = ReturnType<typeof createHub<Target>>;

export function createHub<Target extends object>(opts: HubOpts<Target>) {
  const { journal, deliver, alive, seenMax = 500, catchMax = 20_000 } = opts;
  const chats = new ChatMap<Chat<Target>>();
  const watched = new WeakSet<Target>();

  function chatOf(sid: string): Chat<Target> {
    const chat = chats.get(sid) ?? { subscribers: new Set(), questions: new Set(), seen: new Set() };
    chats.set(sid, chat);
    return chat;
  }

  function targets(sid: string): Target[] {
    const { owner, subscribers = [] } = chats.get(sid) ?? {};
    return [...new Set([...(owner ? [owner] : []), ...subscribers])].filter(alive);
  }

  function withdraw({ kids }: Question<Target>, target: Target): void {
    kids.get(target)?.abort();
    kids.delete(target);
  }

  function gone(target: Target): void {
    watched.delete(target);
    for (const chat of chats.all()) {
      if (chat.owner === target) chat.owner = undefined;
      chat.subscribers.delete(target);
      for (const question of chat.questions) withdraw(question, target);
    }
  }

  function welcome(chat: Chat<Target>, target: Target): void {
    if (!watched.has(target)) {
      watched.add(target);
      opts.onGone?.(target, () => gone(target));
    }
    for (const question of chat.questions) question.present(target);
  }

  /** The first look at a chat in this run also ends the turn that the last run has left open. */
  function lastSeq(sid: string): number {
    const chat = chatOf(sid);
    if (chat.emitted === undefined) {
      chat.emitted = journal.last(sid);
      for (const event of endingOf(journal.since(sid, 0))) journal.append(sid, { ...event, seq: ++chat.emitted });
    }
    return chat.emitted;
  }

  function catchUp(sid: string, applied: number): CatchUp {
    const last = lastSeq(sid);
    const events = applied < last ? journal.since(sid, applied) : [];
    const reset = applied > last || applied < journal.floor(sid) || events.length > catchMax;
    const { bg } = chatOf(sid);
    return { events: reset ? [] : events, last, reset, ...(bg?.length && { bg }) };
  }

  /**
   * Puts one question to all targets, also to those that come later; the first answer wins. `present` must withdraw
   * its card when its signal aborts, whose reason is then the answer that won.
   */
  function fanout<Answer>(
    sid: string,
    present: (target: Target, signal: AbortSignal) => Promise<Answer>,
    cancelled: Answer,
    signal?: AbortSignal,
    fallback?: Target,
  ): Promise<Answer> {
    if (signal?.aborted) return Promise.resolve(cancelled);
    const { questions } = chatOf(sid);
    const { promise, resolve } = Promise.withResolvers<Answer>();

    function decide(answer: Answer, winner?: Target): void {
      if (!questions.delete(question)) return;
      signal?.removeEventListener('abort', question.cancel);
      queueMicrotask(() => opts.onSettled?.(sid));
      for (const [target, card] of question.kids) if (target !== winner) card.abort(answer);
      question.kids.clear();
      resolve(answer);
    }

    async function show(target: Target, card: AbortSignal): Promise<void> {
      const answer = await present(target, card);
      if (!card.aborted) decide(answer, target);
    }

    const question: Question<Target> = {
      tried: new Set(),
      kids: new Map(),
      cancel: () => decide(cancelled),
      present(target) {
        if (!questions.has(question) || question.tried.has(target)) return;
        const card = new AbortController();
        question.tried.add(target);
        question.kids.set(target, card);
        show(target, card.signal).catch(() => {});
      },
    };
    questions.add(question);
    signal?.addEventListener('abort', question.cancel);
    const now = targets(sid);
    for (const target of now.length === 0 && fallback ? [fallback] : now) question.present(target);
    opts.onPending?.(sid);
    return promise;
  }

  return {
    ...{ targets, lastSeq, catchUp, fanout },
    owner: (sid: string): Target | undefined => chats.get(sid)?.owner,
    /** The chats that have an owner. */
    owned: (): string[] => chats.keys().filter((sid) => chats.get(sid)?.owner),
    isSubscribed: (sid: string, target: Target): boolean => chats.get(sid)?.subscribers.has(target) === true,
    subscriberCount: (sid: string): number => [...(chats.get(sid)?.subscribers ?? [])].filter(alive).length,
    pendingCount: (sid: string): number => chats.get(sid)?.questions.size ?? 0,

    setOwner(sid: string, target: Target): void {
      const chat = chatOf(sid);
      chat.owner = target;
      welcome(chat, target);
    },

    /** Without `applied` it asks for future events only. */
    subscribe(sid: string, target: Target, applied?: number): CatchUp {
      const chat = chatOf(sid);
      chat.subscribers.add(target);
      welcome(chat, target);
      return catchUp(sid, applied ?? lastSeq(sid));
    },

    unsubscribe(sid: string, target: Target): void {
      const chat = chats.get(sid);
      if (!chat?.subscribers.delete(target) || chat.owner === target) return;
      for (const question of chat.questions) {
        withdraw(question, target);
        question.tried.delete(target);
      }
    },

    /** Tells how many targets there were. The event is on disk before any of them sees it. */
    emit(sid: string, event: KvEvent): number {
      if (event.seq !== undefined) chatOf(sid).emitted = Math.max(lastSeq(sid), event.seq);
      if (event.type === 'bg_tasks') chatOf(sid).bg = event.tasks;
      else if (event.type === 'done') chatOf(sid).bg = undefined;
      journal.append(sid, event);
      try {
        opts.tap?.(sid, event);
      } catch {}
      const all = targets(sid);
      for (const target of all) {
        try {
          deliver(target, sid, event);
        } catch {}
      }
      return all.length;
    },

    /** Whether a command of this id came before, as it does from a phone that has reconnected. */
    seen(sid: string, id?: string): boolean {
      if (!id) return false;
      const { seen } = chatOf(sid);
      if (seen.has(id)) return true;
      seen.add(id);
      if (seen.size > seenMax) seen.delete(seen.values().next().value!);
      return false;
    },

    forget(sid: string): void {
      for (const question of chats.get(sid)?.questions ?? []) question.cancel();
      chats.delete(sid);
      journal.forget(sid);
    },
  };
}
