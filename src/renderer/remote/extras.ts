/*
 * Builds the object that a phone's page gets beside the shared api. Chat calls go through the
 * connection's `ipc`, handwriting through the login's `post`, and navigation to the app through
 * `tellApp`. Which optional methods exist is settled once by the first greeting, while rights and
 * the fields of a reply follow the latest one through `now()`.
 */
import type { RemoteKvrUpdate, Requests } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { ListEntry } from '@lumivane/core/library';
import { sha256Hex } from '@lumivane/core/remote';
import type { PhoneExtras } from '@lumivane/ui/kit/platform';
import { resultOf } from '../../bridge/bots.ts';
import type { Connection, Hello } from './connection.ts';
import { createInkPush } from './live-ink.ts';
import type { PageLogin } from './login.ts';
import { tellApp } from './shell.ts';

/**
 * Splitting an absent or empty `modes` yields one empty piece, which the filter drops, so the list
 * is then empty.
 */
const phoneNav = (hash: URLSearchParams) => ({
  modes: (hash.get('modes') ?? '').split(',').filter(Boolean),
  local: hash.get('local') === '1',
  resume: hash.get('resume') || undefined,
  select: (id: string) => tellApp('remote-navigation', { id }),
  chrome: ({ drawer, sheet }: { drawer?: unknown; sheet?: unknown }) =>
    tellApp('remote-chrome', { drawer: Boolean(drawer), sheet: Boolean(sheet) }),
  replyDraft: (id: string, text: string, command?: string, acknowledged?: boolean) =>
    tellApp('remote-reply-draft', { id, text, command, acknowledged }),
  history: (rows: unknown) => tellApp('remote-history', { rows }),
  preview: (id: string, title: string, lines: unknown, writable?: boolean, turns?: unknown) =>
    tellApp('remote-preview', { id, title, lines, writable, turns }),
});

/** What only a phone's page has, beside the capabilities of every window. */
export function phoneExtras(
  {
    ipc,
    cid,
    reportUnsaved,
    takeTyped,
    isOver,
  }: Pick<Connection, 'ipc' | 'cid' | 'reportUnsaved' | 'takeTyped' | 'isOver'>,
  first: Hello,
  now: () => Hello,
  { hash, place, renewed }: { hash: URLSearchParams; place: string | undefined; renewed: boolean },
  post: PageLogin['post'],
): PhoneExtras {
  // Reversing puts the file name first: `a/b/c` gives `c` and the folders `b`, `a`, which are
  // turned back to list `a/b`. A failed listing rejects and does not count as absent.
  async function isThere(path: string): Promise<boolean> {
    const [name, ...folders] = path.split('/').reverse();
    const entries = (await ipc.invoke('fs:list', folders.reverse().join('/'))) as ListEntry[];
    return entries.some((entry) => entry.name === name);
  }
  type Channel = keyof Requests & `remote:${string}`;
  const calling =
    <C extends Channel>(channel: C) =>
    (...args: Parameters<Requests[C]>) =>
      ipc.invoke(channel, ...args) as Promise<ReturnType<Requests[C]>>;
  const { capabilities } = first;
  const reply = calling('remote:replyKvrChat');

  /** A computer that does not know the newer fields never gets them. */
  async function replyKvrChat(chat: string, text: string, command: string, update?: RemoteKvrUpdate) {
    // Read at each reply, since a reconnect can bring a greeting with other capabilities.
    const { remoteKvrSteer, remoteKvrQueue } = now().capabilities;
    const { mode, perm, harness, expectedSession } = update ?? {};
    // Such a mode fails loudly here; further down it could be dropped without a word.
    if (mode && mode !== 'steer' && mode !== 'followUp' && !remoteKvrQueue)
      throw new Error(tx('电脑端 Lumivane 需要更新'));
    // Without `remoteKvrSteer`, an update of `mode: 'steer'` and a `harness` sends the harness
    // alone, and one without a harness sends no fields at all.
    const newer = remoteKvrSteer ? { mode, perm } : {};
    const sent = remoteKvrSteer || harness ? { expectedSession, harness, ...newer } : {};
    // Unset fields must go first, or the count below would never see an update as empty.
    const fields = Object.entries(sent).filter(([, value]) => value !== undefined);
    if (fields.length === 0) return reply(chat, text, command);
    return reply(chat, text, command, Object.fromEntries(fields) as unknown as RemoteKvrUpdate);
  }

  return {
    device: first.device,
    host: first.host,
    // A getter, because rights change while the page lives; copying this object by spreading would
    // freeze the value.
    get perm() {
      return now().perm;
    },
    get approvesShells() {
      return now().kvrApprove;
    },
    steer: capabilities.remoteKvrSteer === true,
    queue: capabilities.remoteKvrQueue === true,
    // The same message from the same device gives the same 32 hex digits. The JSON array keeps the
    // parts apart, so `ab`, `c` and `a`, `bc` differ.
    receiptOf: (...message) => sha256Hex(JSON.stringify([first.device, ...message])).slice(0, 32),
    openChat: calling('remote:openChat'),
    chatList: calling('remote:chatList'),
    listDir: calling('remote:listDir'),
    ...(capabilities.remoteKvrStart === true && { startKvrChat: calling('remote:startKvrChat') }),
    ...(capabilities.remoteKvrReply === true && { replyKvrChat }),
    ...(capabilities.remoteKvrSettings === true && { updateKvrChat: calling('remote:updateKvrChat') }),
    ...(capabilities.remoteKvrTransfer === true && {
      transferKvrChat: calling('remote:transferKvrChat'),
      undoKvrTransfer: calling('remote:undoKvrTransfer'),
    }),
    // It would go into the library that the computer has now.
    ...(post && {
      pushInk: createInkPush(cid, async (body) => (isOver() ? null : post('/live/push', body)), isThere),
    }),
    reportUnsaved,
    takeTyped: (open) =>
      takeTyped(open).map(({ channel, args, words }) => ({
        words,
        // Nothing is sent until this is called; it then goes out as a new call.
        save: () => resultOf(ipc.invoke(channel, ...args)),
      })),
    isOver,
    openNtfy: (link: string) => tellApp('remote-open-ntfy', { link }),
    place,
    renewed,
    ...(hash.has('modes') && { phoneNav: phoneNav(hash) }),
  };
}
