/*
 * Keeps, for a limited number of conversations, the latest wires and the state they add up to.
 * Recording a wire numbers it, replays it onto that state and trims the retained wires to the
 * limits. A caller names the last number it saw and gets the wires after it if they are still
 * held, otherwise a snapshot built from the state.
 */
import type { Since, Wire } from '@lumivane/core/channels';

/**
 * Room for the counts of one run. Even the largest random epoch times this stays within the
 * integers that a number holds exactly.
 */
const NUMBERS_PER_EPOCH = 1_000_000_000;

export interface JournalLimits {
  /** Retained wires of one conversation, and their total length as JSON. */
  wires?: number;
  bytes?: number;
  chats?: number;
  /** Sets the numbers of this run apart from those of an earlier one. */
  epoch?: number;
}

interface Entry {
  /**
   * Wires recorded so far, including those no longer retained.
   */
  count: number;
  retained: { count: number; wire: Wire; size: number }[];
  size: number;
  /**
   * The wires' other fields merged, so one that a later wire omits keeps its last value.
   */
  fields: Record<string, unknown>;
  messages: unknown[];
  sender: string;
  ver: number;
}

/** A delta that does not fit leaves nothing: a guess would make a wrong snapshot. */
function replay(messages: unknown[], { mode, from, msgs }: Wire): unknown[] {
  const added = Array.isArray(msgs) ? msgs : [];
  if (mode === 'full') return added;
  const fits = mode === 'delta' && typeof from === 'number' && from >= 0 && from <= messages.length;
  // From 1 with one added message, [u1, a1] becomes [u1, a2]; from equal to the length appends.
  return fits ? [...messages.slice(0, from), ...added] : [];
}

/** Numbers the published states of conversations, so that a window that was away gets only what it missed. */
export function createChatJournal({
  wires = 400,
  bytes = 8 * 2 ** 20,
  chats = 64,
  epoch = 1 + Math.floor(Math.random() * 900_000),
}: JournalLimits = {}) {
  const first = epoch * NUMBERS_PER_EPOCH;
  /** In the order of their last wire. */
  const entries = new Map<string, Entry>();

  function touch(key: string): Entry {
    const entry = entries.get(key) ?? { count: 0, retained: [], size: 0, fields: {}, messages: [], sender: '', ver: 0 };
    // A Map keeps a key's first position when it is set again, so the entry must be deleted to
    // move to the end.
    entries.delete(key);
    entries.set(key, entry);
    // The touched key is last, so the conversations dropped first are those whose last wire is
    // oldest.
    for (const oldest of entries.keys()) {
      if (entries.size <= chats) break;
      entries.delete(oldest);
    }
    return entry;
  }

  return {
    /** Gives the wire's number. */
    record(key: string, wire: Wire): number {
      const entry = touch(key);
      // Takes out what describes the single wire; the snapshot sets its own values for the parts
      // it needs.
      const { sender, ver, mode, base: _base, from: _from, msgs: _msgs, touched: _touched, ...fields } = wire;
      entry.count++;
      entry.messages = replay(entry.messages, wire);
      entry.fields = { ...entry.fields, ...fields };
      entry.sender = typeof sender === 'string' ? sender : '';
      entry.ver = typeof ver === 'number' ? ver : 0;
      // A full wire has the whole message list, so nobody needs the wires before it.
      if (mode === 'full') Object.assign(entry, { retained: [], size: 0 });
      const size = JSON.stringify(wire).length;
      entry.retained.push({ count: entry.count, wire, size });
      entry.size += size;
      // This can drop even the wire just added, if it alone exceeds the limit. The size is then 0
      // again, which ends the loop.
      while (entry.retained.length > wires || entry.size > bytes) entry.size -= entry.retained.shift()!.size;
      return first + entry.count;
    },

    rev(key: string): number {
      const entry = entries.get(key);
      return entry ? first + entry.count : 0;
    },

    since(key: string, last: number): Since {
      const entry = entries.get(key);
      if (!entry) return { rev: 0, none: true };
      const { count, retained, fields, sender, ver, messages } = entry;
      const rev = first + count;
      if (last === rev) return { rev, same: true };
      // Turns the caller's number back into a count. One from another epoch falls below 0 or
      // beyond the count, and so is not known.
      const seen = last - first;
      const oldest = retained[0];
      const isKnown = Number.isInteger(seen) && seen >= 0 && seen < count;
      // With seen at 1 and count at 3, wires 2 and 3 are needed, so the oldest may be 2 at most. A
      // full one will do at any count, since it needs nothing before it.
      if (isKnown && oldest && (oldest.count <= seen + 1 || oldest.wire.mode === 'full')) {
        const missed = retained.filter((each) => each.count > seen);
        return { rev, wires: missed.map((each) => ({ rev: first + each.count, wire: each.wire })) };
      }
      // Without a sender, a version or messages there is no state to hand out, and the caller is
      // told that there is none.
      if (!sender || ver === 0 || messages.length === 0) return { rev: 0, none: true };
      return { rev, snapshot: { ...fields, sender, ver, base: ver - 1, mode: 'full', from: 0, msgs: messages } };
    },

    forget: (key: string): void => void entries.delete(key),
    size: (): number => entries.size,
  };
}

export type ChatJournal = ReturnType<typeof createChatJournal>;
