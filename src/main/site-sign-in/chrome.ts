// Some sites refuse a sign-in inside an application. The user makes it in a browser of its own, and we copy the cookies.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ChromeLoginOpts, ChromeLoginResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import {
  callNobody,
  commandFor,
  connect,
  findBrowser,
  type GuestCookie,
  type GuestSession,
  keepPipe,
  profileFor,
} from '@lumivane/runtime/guests';
import { ownGroup } from '../commands/index.ts';
import { makeFolder } from '../save/index.ts';
import { GOOGLE, SITES, type Site, sessionKey } from './sites.ts';

type CookieStore = Pick<GuestSession, 'cookies' | 'setCookies'>;

export interface LoginPorts {
  program: string | undefined;
  profile: string;
  session(): Promise<CookieStore>;
  status(text: string): unknown;
}

const POLL_EVERY = 2000;
const PATIENCE = 600_000;
const CALL_PATIENCE = 10_000;
/** A site writes more cookies right after the sign-in. */
const SETTLING = { site: 2500, google: 3500 };

let running: { child: ChildProcess; kill(): void } | undefined;

export function findChrome(): string | undefined {
  const { PROGRAMFILES = 'C:\\Program Files', LOCALAPPDATA = '' } = process.env;
  const older = process.env['PROGRAMFILES(X86)'] ?? 'C:\\Program Files (x86)';
  const places: Partial<Record<NodeJS.Platform, string[]>> = {
    darwin: ['Google Chrome', 'Microsoft Edge'].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
    win32: [
      ...[PROGRAMFILES, older, LOCALAPPDATA].map((root) => `${root}\\Google\\Chrome\\Application\\chrome.exe`),
      `${older}\\Microsoft\\Edge\\Application\\msedge.exe`,
    ],
  };
  const usual = ['google-chrome', 'google-chrome-stable', 'microsoft-edge'].map((name) => `/usr/bin/${name}`);
  try {
    return (places[process.platform] ?? usual).find(existsSync) ?? findBrowser();
  } catch {
    return undefined;
  }
}

/** The site's former cookies go first, so that no account lingers that was signed out. */
async function importCookies(session: CookieStore, cookies: GuestCookie[], { owns }: Site): Promise<number> {
  const former = (await session.cookies()).filter(owns);
  await Promise.allSettled(former.map((cookie) => session.setCookies([{ ...cookie, expires: 1 }])));
  let count = 0;
  for (const cookie of cookies.filter(owns))
    await session.setCookies([cookie]).then(
      () => count++,
      ({ message }) => console.error(tx('导入 Cookie 失败：'), cookie.name, cookie.domain, message),
    );
  return count;
}

const SIGN_IN = 'https://accounts.google.com/';

function googleStart({ add, continueUrl }: ChromeLoginOpts): string {
  const next = encodeURIComponent(continueUrl?.startsWith('https://') ? continueUrl : 'https://www.youtube.com/');
  const page = add ? `AddSession?hl=zh-CN&continue=${next}` : `ServiceLogin?continue=${next}&hl=zh-CN`;
  return `${SIGN_IN}${page}`;
}

async function openChrome(program: string, folder: string, page: string) {
  if (running) {
    // While it holds the profile, a new one would only hand its address over and end.
    const ended = once(running.child, 'exit');
    running.kill();
    await ended;
  }
  const profile = profileFor(program, folder);
  await makeFolder(profile);
  const flags = [
    // A port could be read by every user of the computer, with all cookies.
    ...[`--user-data-dir=${profile}`, '--remote-debugging-pipe', ...keepPipe()],
    // With the pipe alone it tells each site that no person uses it; and of a switch against that it warns the user.
    ...['--disable-blink-features=AutomationControlled', '--test-type'],
    ...['--no-first-run', '--no-default-browser-check', '--new-window'],
    // Google's own page needs the browser's calls to it.
    ...callNobody.filter((flag) => !page.startsWith(SIGN_IN) || !flag.startsWith('--gaia-url')),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  const started = ownGroup(() =>
    spawn(...commandFor(program, [...flags, page]), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32',
    }),
  );
  const [, , , input, output] = started.child.stdio as unknown as [null, null, null, Writable, Readable];
  const { send } = connect(output, input);
  const own = {
    ...started,
    isOpen: true,
    /** At the browser's level only: no page notices it. */
    call: (method: string) =>
      Promise.race([
        send(method),
        sleep(CALL_PATIENCE, null, { ref: false }).then(() => Promise.reject(new Error(tx('Chrome 没有响应')))),
      ]),
  };
  const ended = () => {
    own.isOpen = false;
    own.kill();
    if (running === own) running = undefined;
  };
  own.child.on('exit', ended).on('error', ended);
  running = own;
  return own;
}

async function signIn({ program, profile, session, status }: LoginPorts, options: ChromeLoginOpts) {
  if (!program) throw new Error(tx('这台电脑上没有找到 Chrome（或 Edge）。装一个 Chrome 后再试。'));
  const other = options.site && SITES.get(options.site);
  const site = other ?? GOOGLE;
  const adding = !other && Boolean(options.add);
  const chrome = await openChrome(program, profile, other?.start ?? googleStart(options));
  if (other) status(tx('已打开 Chrome：请在那个窗口里登录 {name}', { name: other.name }));
  else if (adding) status(tx('已打开 Chrome：请在那个窗口里登录要添加的 Google 账号'));
  else status(tx('已打开 Chrome：请在那个窗口里登录 Google 账号'));

  let seen: GuestCookie[] = [];
  let startKey: string | undefined;
  async function look(): Promise<void> {
    seen = (await chrome.call('Storage.getCookies').catch(() => null))?.cookies ?? seen;
  }
  const isDone = () => site.signedIn(seen) && (!adding || sessionKey(seen) !== startKey);
  try {
    for (const end = Date.now() + PATIENCE; chrome.isOpen && !isDone(); ) {
      if (Date.now() > end) throw new Error(tx('等了 10 分钟还没有登录完成'));
      await sleep(POLL_EVERY);
      const before = seen;
      await look();
      if (seen !== before) startKey ??= sessionKey(seen);
    }
    if (!isDone()) throw new Error(tx('Chrome 窗口被关掉了，还没有登录完成'));
    status(adding ? tx('新账号登好了，正在同步到 Lumivane…') : tx('已登录，正在同步到 Lumivane…'));
    await sleep(other ? SETTLING.site : SETTLING.google);
    await look();
    const cookies = await importCookies(await session(), seen, site);
    // Killed, it would lose the sign-in that makes the next one quick.
    await chrome.call('Browser.close').catch(() => {});
    if (chrome.isOpen) await Promise.race([once(chrome.child, 'exit'), sleep(5000, null, { ref: false })]);
    return { ok: true as const, cookies, ...(!other && { added: adding }) };
  } finally {
    chrome.kill();
  }
}

export const chromeLogin = (ports: LoginPorts, options: ChromeLoginOpts): Promise<ChromeLoginResult> =>
  signIn(ports, options).catch(({ message }) => ({ ok: false, error: message }));
