import './remote.css';
import '../language.ts';
import '../failure.ts';
import { tx } from '@lumivane/core/i18n';
import { makeApi } from '../../bridge/index.ts';
import icon from '../icon.svg';
import { showBanner } from './banner.ts';
import { createConnection } from './connection.ts';
import { keepLinksOutside } from './links.ts';
import { forgetLogin, isRefused, keepToken, type PageLogin, storedLogin } from './login.ts';
import { fillGaps } from './plain-http.ts';
import { installShellAnswers, shellLogin, tellApp } from './shell.ts';

interface PhoneGlobals {
  kq?: unknown;
  kqRemote?: unknown;
  /** Breaks the connection, for tests. */
  __kqDrop?: () => void;
  JxHaptics?: { fire(kind: string): void };
}

const page = globalThis as PhoneGlobals;

/** What the phone app hands over behind the `#`, which never crosses the network. */
function readHash(): URLSearchParams {
  const hash = new URLSearchParams(location.hash.slice(1));
  const token = hash.get('t');
  if (!token) return hash;
  keepToken(token);
  hash.delete('t');
  history.replaceState(null, '', location.pathname + (hash.size > 0 ? `#${hash}` : ''));
  return hash;
}

/** What a tapped reminder leads to. It leaves the address, since whoever loads the page again has gone on elsewhere. */
function readPlace(): string | undefined {
  const place = new URLSearchParams(location.search).get('open');
  if (place !== null) history.replaceState(null, '', location.pathname + location.hash);
  return place ?? undefined;
}

const RENEWED = 'kq:renewed';

/** Whether this page was loaded because the computer no longer knew the last one. */
function isRenewed(): boolean {
  const renewed = sessionStorage.getItem(RENEWED) !== null;
  sessionStorage.removeItem(RENEWED);
  return renewed;
}

function renewPage(): void {
  sessionStorage.setItem(RENEWED, '');
  location.reload();
}

async function ownLogin(): Promise<PageLogin> {
  const login = storedLogin();
  if (login) return login;
  const { pairPage } = await import('./pairing-card.ts');
  await pairPage();
  return storedLogin() as PageLogin;
}

/** A page that can't pair anew, since its login is the app's, goes on trying. */
async function pairAnewIfRefused(login: PageLogin): Promise<void> {
  if (login === shellLogin || !(await isRefused(login))) return;
  forgetLogin();
  location.reload();
}

/** The browser draws the icon as a page of its own, which would hold up the first screen. */
const showIcon = () => document.querySelector('link[rel="icon"]')?.setAttribute('href', icon);

/** Lets the interface's modules run while the computer still answers; `entry.tsx` then finds them ready. */
function prepareInterface(): void {
  import('@lumivane/ui')
    .then(({ loadChats }) => loadChats())
    // Whatever did not arrive is asked for again when it is needed.
    .catch(() => {});
}

async function boot(): Promise<void> {
  const hash = readHash();
  const place = readPlace();
  const renewed = isRenewed();
  installShellAnswers();
  document.documentElement.classList.add('mobile', 'remote', ...(hash.has('modes') ? ['in-app'] : []));
  prepareInterface();
  const login = hash.get('v') === '2' ? shellLogin : await ownLogin();
  showBanner(tx('正在连接电脑…'));
  const connection = createConnection({
    login,
    showBanner,
    tellApp,
    forgetLogin,
    permChanged: () => dispatchEvent(new Event('lumivane:remote-permission')),
    reload: renewPage,
  });
  const [hello, { phoneExtras }] = await Promise.all([
    connection.firstConnection(() => pairAnewIfRefused(login)),
    import('./extras.ts'),
  ]);
  const api = makeApi(connection.ipc, hello.os, { remote: true });
  // Asked while the interface's modules still arrive, which then need not wait for the answer.
  const library = api.vault.current();
  const mark = api.agent.libraryMark();
  page.kq = {
    ...api,
    vault: { ...api.vault, current: () => library },
    agent: { ...api.agent, libraryMark: () => mark },
  };
  page.kqRemote = phoneExtras(
    connection,
    hello,
    () => connection.hello() ?? hello,
    { hash, place, renewed },
    login.post,
  );
  if (import.meta.env.DEV) page.__kqDrop = connection.drop;
  const { JxHaptics } = page;
  if (JxHaptics) {
    const { installHaptics, installTapRescue } = await import('@lumivane/ui');
    installHaptics((kind) => JxHaptics.fire(kind));
    installTapRescue();
  }
  await import('../entry.tsx');
}

fillGaps();
keepLinksOutside();
setTimeout(showIcon, 1000);
void boot();
