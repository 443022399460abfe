import type { ListEntry } from '@lumivane/core/library';
import type { PhoneExtras } from '@lumivane/ui/kit/platform';
import type { Connection, Hello } from './connection.ts';
import { createInkPush } from './live-ink.ts';
import type { PageLogin } from './login.ts';
import { tellApp } from './shell.ts';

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
  { ipc, cid, reportUnsaved }: Pick<Connection, 'ipc' | 'cid' | 'reportUnsaved'>,
  first: Hello,
  now: () => Hello,
  hash: URLSearchParams,
  post: PageLogin['post'],
): PhoneExtras {
  async function isThere(path: string): Promise<boolean> {
    const [name, ...folders] = path.split('/').reverse();
    const entries = (await ipc.invoke('fs:list', folders.reverse().join('/'))) as ListEntry[];
    return entries.some((entry) => entry.name === name);
  }
  return {
    device: first.device,
    host: first.host,
    get perm() {
      return now().perm;
    },
    steer: first.capabilities.remoteKvrSteer,
    queue: first.capabilities.remoteKvrQueue,
    listDir: (path?: string, hidden?: boolean) => ipc.invoke('remote:listDir', path, hidden),
    ...(post && { pushInk: createInkPush(cid, (body) => post('/live/push', body), isThere) }),
    reportUnsaved,
    openNtfy: (link: string) => tellApp('remote-open-ntfy', { link }),
    ...(hash.has('modes') && { phoneNav: phoneNav(hash) }),
  };
}
