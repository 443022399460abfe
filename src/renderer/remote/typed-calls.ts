import { isRecord, parseJson, recordOf } from '@lumivane/core/formats';

const PREFIX = 'kq:typed-call:';

/**
 * Requests to the bots that keep what somebody has typed, by the fields for that. None of them harms when it comes twice.
 * A switch that comes days later could undo what its owner has chosen since.
 */
const TYPED: Readonly<Record<string, readonly string[]>> = {
  'bots.update': ['name', 'label', 'instructions'],
  'memory.put': ['entries'],
  'host.settings.set': ['name'],
  'chats.update': ['title'],
  'groups.update': ['title'],
};

interface TypedCall {
  /** The lock of the page that makes it. */
  page: string;
  library?: string | undefined;
  at: number;
  channel: string;
  args: [{ method: string; params: Record<string, unknown> }];
}

export function keepsWords(channel: string, [call]: unknown[]): boolean {
  if (channel !== 'bot:rpc' || !isRecord(call) || !isRecord(call.params)) return false;
  const { patch, settings, ...params } = call.params;
  const given = { ...params, ...recordOf(patch), ...recordOf(settings) };
  return TYPED[String(call.method)]?.some((field) => field in given) ?? false;
}

/** What a later call replaces: the same fields of the same thing. */
function subjectOf({ args: [{ method, params }] }: TypedCall): string {
  const { id, patch, former } = params;
  // What builds on an earlier change needs that as well.
  return JSON.stringify(isRecord(patch) && former === undefined ? [method, id, Object.keys(patch)] : [method, params]);
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return isRecord(value) || Array.isArray(value) ? Object.values(value).flatMap(textsIn) : [];
}

/** What was typed: all that the page has not named as known before. */
function wordsOf({ id, botId, chatId, before, former, ...typed }: Record<string, unknown>): string {
  const known = textsIn([before, former]);
  return textsIn(typed)
    .filter((text) => !known.includes(text))
    .join('\n');
}

/** Keeps such calls in the device's storage until they are answered: a phone ends pages that it doesn't show. */
export function createTypedCalls(cid: string, library: () => string | undefined) {
  const page = `kq:page:${cid}`;
  void navigator.locks?.request(page, () => new Promise(() => {}));

  const all = (): [name: string, call: TypedCall][] =>
    Object.keys(localStorage).flatMap((name) => {
      const call = name.startsWith(PREFIX) && parseJson(localStorage.getItem(name) ?? '');
      return isRecord(call) ? [[name, call as unknown as TypedCall]] : [];
    });

  return {
    keep(id: number, channel: string, args: unknown[]): void {
      if (!keepsWords(channel, args)) return;
      const call = { page, library: library(), at: Date.now(), channel, args } as TypedCall;
      for (const [name, other] of all())
        if (other.page === page && subjectOf(other) === subjectOf(call)) localStorage.removeItem(name);
      try {
        localStorage.setItem(`${PREFIX}${cid} ${id}`, JSON.stringify(call));
      } catch {
        // Without room for it, it lives as long as the page.
      }
    },
    /** The bots may have to start first, and whoever asked tries again. */
    answered(id: number, answer: unknown): void {
      const { ok, error } = (answer ?? {}) as { ok?: boolean; error?: { code?: string } };
      if (ok !== false || error?.code !== 'offline') localStorage.removeItem(`${PREFIX}${cid} ${id}`);
    },
    /** What pages have left behind that are none of the open ones, oldest first. It counts as taken. */
    takeLeft(open: ReadonlySet<string | undefined>) {
      const left = all().filter(([, call]) => call.library === library() && call.page !== page && !open.has(call.page));
      for (const [name] of left) localStorage.removeItem(name);
      return left
        .map(([, call]) => call)
        .sort((a, b) => a.at - b.at)
        .map(({ channel, args }) => ({ channel, args, words: wordsOf(args[0].params) }));
    },
  };
}

export type TypedCalls = ReturnType<typeof createTypedCalls>;
