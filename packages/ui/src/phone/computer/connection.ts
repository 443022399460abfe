import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { PairedHost } from '@lumivane/core/remote';
import { create } from 'zustand';
import { availableModes, cleanErrorText, setAppMode, useAppStore } from '../../frame/app/index.ts';
import type { WebPaneEvent } from '../../kit/platform/index.ts';
import { preference } from '../../kit/preferences/index.ts';
import { finder, pairComputer } from './host.ts';
import {
  forgetKeptChats,
  keepDraft,
  keepPreview,
  keepRows,
  replyDraft,
  selectChat,
  showKeptChats,
  useKeptChats,
} from './kept.ts';
import { isNtfyLink } from './links.ts';
import { acceptDraftScript, openChatScript, signingScript } from './page-scripts.ts';

export type ComputerPane = { k: 'resolving' } | { k: 'down' } | { k: 'error'; msg: string } | { k: 'ok'; url: string };

interface ComputerState {
  /** Undefined until the key store has answered. */
  pairing: PairedHost | null | undefined;
  pane: ComputerPane | null;
  /** The computer's page has loaded in the pane. */
  loaded: boolean;
  /** The phone's own list shows in place of the computer's page. */
  listing: boolean;
  busy: boolean;
  /** The computer's page did not take the reply. */
  refused: boolean;
}

export const useComputer = create<ComputerState>(() => ({
  pairing: undefined,
  pane: null,
  loaded: false,
  listing: false,
  busy: false,
  refused: false,
}));

/** Where Zarize works: on this phone, or on the paired computer. */
export const zarizePlace = preference<'local' | 'computer'>('zarize-place', 'computer', (stored) =>
  stored === 'local' || stored === 'computer' ? stored : undefined,
);

const app = useAppStore.getState;
const state = useComputer.getState;
const set = useComputer.setState;
const isCurrent = (pairing: PairedHost) => state().pairing?.rv === pairing.rv;

/** The key goes into the phone's key store alone; a phone without one stays paired until the app is closed. */
async function storePairing(pairing: PairedHost | null): Promise<void> {
  set({ pairing });
  if (!pairing) forgetKeptChats();
  try {
    await app().platform!.pairingStore?.write(pairing && JSON.stringify(pairing));
  } catch (error) {
    app().showToast(cleanErrorText(error));
  }
}

function pairingOf(text: string | null | undefined): PairedHost | null {
  const stored = parseJson(text ?? '');
  return isRecord(stored) && typeof stored.rv === 'string' && Array.isArray(stored.lan)
    ? (stored as unknown as PairedHost)
    : null;
}

let begun: Promise<void> | undefined;

/** Brings back the pairing and begins to listen to the computer's page. */
export function beginComputer(): Promise<void> {
  begun ??= (async () => {
    const { webPane, pairingStore } = app().platform!;
    webPane?.on((event) => void hear(event));
    const text = await pairingStore?.read().catch(() => null);
    if (state().pairing === undefined) set({ pairing: pairingOf(text) });
  })();
  return begun;
}

export async function pairWith(addresses: readonly string[], code: string): Promise<void> {
  await beginComputer();
  if (state().busy) return;
  set({ busy: true });
  try {
    const pairing = await pairComputer(addresses, code);
    forgetKeptChats();
    set({ pane: null, loaded: false });
    await storePairing(pairing);
    void connectComputer(true);
  } catch (error) {
    const msg = cleanErrorText(error);
    // A link that fails leaves the computer that this phone already has.
    if (state().pairing) app().showToast(msg);
    else set({ pane: { k: 'error', msg } });
  } finally {
    set({ busy: false });
  }
}

export async function forgetComputer(): Promise<void> {
  await app().platform!.webPane?.close();
  set({ pane: null, loaded: false, listing: false });
  await storePairing(null);
}

let attempt: { rv: string } | undefined;

const sameHost = (a: object, b: object) => JSON.stringify(a) === JSON.stringify(b);

/** Finds the computer and shows its page. A forced attempt replaces one that is under way. */
export async function connectComputer(force = false): Promise<void> {
  const { pairing } = state();
  if (!pairing || (attempt?.rv === pairing.rv && !force)) return;
  const mine = { rv: pairing.rv };
  attempt = mine;
  showKeptChats(pairing);
  set({ pane: { k: 'resolving' } });
  const found = await finder.resolveHost(pairing).catch(() => null);
  if (attempt !== mine) return;
  attempt = undefined;
  if (!isCurrent(pairing)) return;
  if (!found) return set({ pane: { k: 'down' } });
  if ('revoked' in found) {
    await forgetComputer();
    const msg = found.expired
      ? tx('这台手机的配对已过期（闲置超过 30 天），请重新配对')
      : tx('电脑上已经移除了这台手机，请重新配对');
    return set({ pane: { k: 'error', msg } });
  }
  const next = { ...pairing, ...found.next };
  if (!sameHost(next, pairing)) await storePairing(next);
  if (isCurrent(pairing)) await showPage(found.url);
}

let shown = '';

async function showPage(url: string): Promise<void> {
  set({ pane: { k: 'ok', url } });
  // A page that still stands finds back by itself and keeps what was written in it.
  if (shown === url && state().loaded) return reachPage();
  shown = url;
  set({ loaded: false });
  const modes = availableModes(app()).map(({ id }) => id);
  const hash = new URLSearchParams({ v: '2', modes: modes.join(), ...(app().platform!.linux && { local: '1' }) });
  await app().platform!.webPane!.open(`${url}/#${hash}`);
}

/** Back at home, the way over the internet is no longer the shortest one. */
export async function comeCloser(): Promise<void> {
  const { pairing, pane, loaded } = state();
  if (!pairing || pane?.k !== 'ok' || !loaded) return;
  const url = await finder.findCloserAddress(pairing, pane.url).catch(() => null);
  if (!url || !isCurrent(pairing) || state().pane !== pane) return;
  await storePairing({ ...pairing, last: url });
  await showPage(url);
}

const SIGNED_A_MINUTE = 30;
let signed: number[] = [];

/** Signs for the computer's page, which holds no key. */
async function answerSignRequest({ id, op, cid }: Record<string, unknown>): Promise<void> {
  const { pairing, pane } = state();
  if (!pairing || pane?.k !== 'ok' || typeof id !== 'number' || (op !== 'ticket' && op !== 'check')) return;
  const { url } = pane;
  const answer = (reply: unknown) => app().platform!.webPane!.exec(signingScript(url, id, reply));
  signed = signed.filter((at) => Date.now() - at < 60_000);
  if (signed.length >= SIGNED_A_MINUTE) return void (await answer({ error: 'limited' }));
  signed.push(Date.now());
  const page = typeof cid === 'string' ? cid.slice(0, 64) : '';
  const reply =
    op === 'ticket'
      ? await finder.requestTicket(url, pairing, page, 8000)
      : { status: await finder.checkAddress(url, pairing, 5000) };
  if (isCurrent(pairing)) await answer(reply);
}

function navigate(id: unknown): void {
  if (id === 'local') zarizePlace.set('local');
  else if (id === 'connection') set({ listing: true });
  else if (availableModes(app()).some((mode) => mode.id === id)) setAppMode(id as Parameters<typeof setAppMode>[0]);
}

/** What the pane's page tells counts only while it is the computer's. */
async function hear({ url, posted }: WebPaneEvent): Promise<void> {
  const { pane } = state();
  if (pane?.k !== 'ok' || URL.parse(url)?.origin !== new URL(pane.url).origin) return;
  if (posted === undefined) return;
  const said = parseJson(posted);
  if (!isRecord(said)) return;
  switch (said.type) {
    case 'remote-sign':
      return answerSignRequest(said).catch(() => {});
    case 'remote-unreachable':
    case 'remote-revoked':
      return connectComputer(true);
    case 'remote-navigation':
      return navigate(said.id);
    case 'remote-history':
      keepRows(said.rows);
      if (state().loaded) return;
      set({ loaded: true });
      return reachPage();
    case 'remote-preview':
      // While the user has picked another one, the page has not come to it yet.
      return wanted ? undefined : keepPreview(said);
    case 'remote-reply-draft':
      if (typeof said.id !== 'string' || typeof said.text !== 'string') return;
      return keepDraft(said.id, said.acknowledged === true ? '' : said.text, said.command as string | undefined);
    case 'remote-selected':
      return selected(said);
    case 'remote-open-ntfy':
      if (isNtfyLink(said.link)) window.open(said.link);
  }
}

/** Leaves the phone's own list. A reply that the page has refused is not offered again by that. */
export function returnToPage(): void {
  set({ listing: false });
  if (!state().refused) reachPage();
}

const OPENING_MS = 15_000;
let wanted: { id: string; seq: number; rv: string; sent?: boolean } | undefined;
let picks = 0;

/** Shows a conversation here, and on the computer's page as soon as that is there. */
export function pickChat(id: string): void {
  const { pairing } = state();
  if (!pairing) return;
  selectChat(id);
  set({ refused: false });
  wanted = { id, seq: ++picks, rv: pairing.rv };
  openWanted();
}

/** The computer's page is there again: a reply that was written meanwhile goes to its conversation. */
function reachPage(): void {
  const waiting = useKeptChats.getState().selected;
  if (!wanted && waiting && replyDraft(waiting)) pickChat(waiting);
  else openWanted();
}

function openWanted(): void {
  const { pane, loaded, pairing } = state();
  const intent = wanted;
  if (!intent || intent.sent || pane?.k !== 'ok' || !loaded || intent.rv !== pairing?.rv) return;
  intent.sent = true;
  const failed = () => {
    if (wanted !== intent) return;
    wanted = undefined;
    if (isCurrent(pairing)) app().showToast(tx('电脑未能打开这段对话'));
  };
  setTimeout(failed, OPENING_MS);
  app()
    .platform!.webPane!.exec(openChatScript(pane.url, intent.id, intent.seq))
    .catch(failed);
}

function selected({ id, seq, opened }: Record<string, unknown>): void {
  if (!wanted || wanted.seq !== seq || wanted.id !== id) return;
  wanted = undefined;
  if (opened !== true) app().showToast(tx('电脑未能打开这段对话'));
  else if (replyDraft(String(id))) void handOverDraft(String(id));
  else set({ listing: false });
}

let handing = false;

/** Puts a reply that was written here into the computer's page, where the user sends it. */
async function handOverDraft(id: string): Promise<void> {
  const { pane, loaded, pairing } = state();
  const draft = replyDraft(id);
  if (!draft || handing || pane?.k !== 'ok' || !loaded || !pairing) return;
  handing = true;
  const { text, command } = draft;
  const script = acceptDraftScript(pane.url, id, text, command ?? null);
  const taken = await app()
    .platform!.webPane!.exec(script)
    .then((answer) => Number(answer) === 1)
    .catch(() => false);
  handing = false;
  if (!isCurrent(pairing)) return;
  if (taken && replyDraft(id)?.text === text) keepDraft(id, '');
  if (useKeptChats.getState().selected === id) set({ refused: !taken, listing: !taken });
}
