import './remote.css';
import '../language.ts';
import '../failure.ts';
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { makeApi } from '../../bridge/index.ts';
import icon from '../icon.svg';
import { showBanner, showNotice } from './banner.ts';
import { createConnection } from './connection.ts';
import { keepLinksOutside } from './links.ts';
import { forgetLogin, isRefused, keepToken, type PageLogin, storedLogin } from './login.ts';
import { fillGaps } from './plain-http.ts';
import { installShellAnswers, shellLogin, tellApp } from './shell.ts';
import { followWriting, returnToMessage } from './writing.ts';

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

/** What a page leaves to the one that it is renewed by. */
interface Former {
  library?: string;
  inMessage: boolean;
}

/** The last page, if this one was loaded because the computer no longer knew it or has opened another library. */
function takeFormer(): Former | undefined {
  const former = parseJson(sessionStorage.getItem(RENEWED) ?? '');
  sessionStorage.removeItem(RENEWED);
  return isRecord(former) ? (former as unknown as Former) : undefined;
}

function renewPage(former: Former): void {
  sessionStorage.setItem(RENEWED, JSON.stringify(former));
  location.reload();
}

/** Where to find what was written before the computer opened another library. */
function tellOfFormer(library: string): void {
  const name = library.split(/[\\/]/).findLast(Boolean) ?? library;
  showNotice(tx('电脑打开了另一个书库。之前在这里写的都在原来的书库「{name}」里。', { name }));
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
  const former = takeFormer();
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
    reload: (inMessage) => renewPage({ library: connection.hello()?.library, inMessage }),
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
    { hash, place, renewed: former !== undefined },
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
  if (former?.library && former.library !== hello.library) tellOfFormer(former.library);
  if (former?.inMessage) await returnToMessage();
}

fillGaps();
keepLinksOutside();
followWriting();
setTimeout(showIcon, 1000);
void boot();
