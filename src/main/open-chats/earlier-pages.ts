import type { Since, Wire } from '@lumivane/core/channels';
import { changeBetween, type createTalks, type Fields, type Placed } from '@lumivane/core/conversations';

// A phone may still show a page of an earlier version. Such pages pass whole states of conversations on to each other.

const PAUSE = 250;

/** Fields of such a state that no file holds. */
const SHOWN = [
  ...['auto', 'autoRun', 'running', 'reconnecting', 'extensions', 'turnMarker', 'queuePaused', 'interrupted'],
  ...['harnessCtx', 'actualModel', 'limits', 'bg', 'privacy', 'sharedRoot', 'noCheckpoint'],
];
const OF_THE_WIRE = ['sender', 'ver', 'base', 'mode', 'from', 'msgs', 'touched', 'keeps', 'messages', 'otherFields'];

const pick = (fields: Fields, isMeant: (name: string) => boolean): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([name]) => isMeant(name)));

interface Page {
  readonly page: number;
}

/** What such a page wants its file to say. Its options come with `publish`. */
interface EarlierSave {
  /** The first messages would stay as they are in the file. */
  kept?: unknown;
  /** A JSON list. */
  messages: Uint8Array;
  /** The questions that it knows to be in the file. */
  base?: { known: string[]; running: boolean };
}

/** Takes what these pages say for changes like any other, and tells them of the others'. `send` is false for a page that is gone. */
export function createEarlierPages<M extends Placed & { json: Buffer }, Asker extends Page>(
  talks: Pick<ReturnType<typeof createTalks<M, Asker>>, 'change' | 'look' | 'save'>,
  send: (asker: Asker, key: string, state: Wire) => boolean,
) {
  const pages = new Map<number, Asker>();
  const waiting = new Set<string>();

  async function stateFor(asker: Asker, key: string): Promise<Wire | null> {
    const now = await talks.look(asker, key);
    if (!now || now === 'gone') return null;
    const { number, shown, fields, messages } = now;
    const msgs = messages.map(({ json }) => JSON.parse(String(json)));
    return { ...fields, ...shown, sender: 'computer', ver: number, base: 0, mode: 'full', from: 0, msgs };
  }

  async function sendTo(asker: Asker, key: string): Promise<void> {
    const state = await stateFor(asker, key);
    if (state && !send(asker, key, state)) pages.delete(asker.page);
  }

  return {
    has: (page: number): boolean => pages.has(page),
    tell(key: string, sayer?: Asker): void {
      if (pages.size === 0 || waiting.has(key)) return;
      waiting.add(key);
      setTimeout(() => {
        waiting.delete(key);
        for (const [page, asker] of pages) if (page !== sayer?.page) sendTo(asker, key).catch(console.warn);
      }, PAUSE);
    },
    async publish(asker: Asker, key: string, state: Wire): Promise<void> {
      pages.set(asker.page, asker);
      const { ver, msgs: before } = (await stateFor(asker, key)) ?? { ver: 0, msgs: [] };
      const after = state.mode === 'full' ? state.msgs : [...before.slice(0, state.from), ...state.msgs];
      const isSaid = (name: string) =>
        !OF_THE_WIRE.includes(name) && state.touched?.includes(name) !== false && !state.keeps?.includes(name);
      // It knows little of what agents have answered.
      const said = {
        number: ver,
        messages: changeBetween(before as Placed[], after as Placed[]) ?? undefined,
        fields: pick(state, (name) => isSaid(name) && !SHOWN.includes(name)),
        shown: pick(state, (name) => isSaid(name) && SHOWN.includes(name)),
      };
      await talks.change(asker, key, said, true);
    },
    /** Gives a version of the file, or null where the page has to say all messages. */
    async save(asker: Asker, key: string, { kept, messages, base }: EarlierSave): Promise<string | null> {
      if (kept) return null;
      const { ver, msgs } = (await stateFor(asker, key)) ?? { ver: 0, msgs: [] };
      const change = changeBetween(msgs as Placed[], JSON.parse(Buffer.from(messages).toString()) as Placed[]);
      const gone = change?.gone.filter((id) => base?.known.includes(id)) ?? [];
      const taken = await talks.change(
        asker,
        key,
        { number: ver, ...(change && { messages: { ...change, gone } }) },
        true,
      );
      const isSaved = typeof taken === 'object' && (await talks.save(asker, key, ver)) === true;
      return isSaved ? String(ver) : null;
    },
    async request(asker: Asker, key: string): Promise<void> {
      pages.set(asker.page, asker);
      await sendTo(asker, key);
    },
    async since(asker: Asker, key: string, rev: number): Promise<Since> {
      pages.set(asker.page, asker);
      const snapshot = await stateFor(asker, key);
      if (!snapshot) return { rev: 0, none: true };
      return snapshot.ver === rev ? { rev, same: true } : { rev: snapshot.ver, snapshot };
    },
  };
}
