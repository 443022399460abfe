/*
 * Keeps one translation state for a guest page and carries texts between the page's script and the
 * translator. A toggle stores the site's origin and sends settings to the script, which answers
 * with messages of texts. These are routed by guest id to the page's state, paced by a request
 * handler that all pages share, translated, and sent back to the frame that asked. Listening
 * starts with the first page that gets a translation, and a change of settings is sent again to
 * the guests known by then.
 */
import type { PageMessage, PageOrder, PageTranslating } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { createStore, useStore } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { SUBTITLE_FACES, trSubBox, trSubFace, trSubFont } from '../../library/media/index.ts';
import {
  getTrSettings,
  onTrSettings,
  reportFailure,
  targetLanguage,
  translateItems,
} from '../../text/translation/index.ts';
import { isWebAddress } from '../addresses/index.ts';
import type { GuestPage } from '../guest/index.ts';
import { createPageRequests } from './requests.ts';

/** Milliseconds in which a page asks for its first texts, if it has any in another language. */
const FIRST_TEXTS = 4000;

const platform = () => useAppStore.getState().platform!;
const originOf = (url: string): string => URL.parse(url)?.origin ?? '';

/**
 * Drops the order while the page has no guest id, so settings must be sent again once it has one.
 * Callers don't wait, and a failure is only logged.
 */
export function tellPage(page: GuestPage, order: PageOrder, frame?: number): void {
  const { id } = page.store.getState();
  if (id !== null) platform().pageScript?.tell(id, order, frame).catch(console.error);
}

/**
 * Listens in the capture phase, so a handler that stops an event further down can't hide it. The
 * first event settles the promise, and the abort then removes all three listeners.
 */
function userActs(): Promise<void> {
  const listening = new AbortController();
  return new Promise<void>((resolve) => {
    for (const type of ['pointerdown', 'keydown', 'wheel'])
      addEventListener(type, () => resolve(), { capture: true, passive: true, signal: listening.signal });
  }).finally(() => listening.abort());
}

/**
 * One handler for all pages, so they draw on the same character allowance and the same time slots.
 */
const onPageTranslateRequest = createPageRequests(userActs);

function settingsFor(origin: string): PageTranslating {
  const { trEnabled, trEngine: engine, trOnly: only, trDim: dim, trHover, trSubs } = getTrSettings();
  // A guest page has its own document, where this app's CSS variables don't resolve, so the
  // variable is swapped for its computed value before it is sent.
  const face = SUBTITLE_FACES[trSubFace.get()].replace(/var\((.+)\)/, (_, name) =>
    getComputedStyle(document.body).getPropertyValue(name),
  );
  return {
    ...{ origin: trEnabled ? origin : '', lang: targetLanguage(), engine, only, dim, hover: trEnabled && trHover },
    subtitles: trEnabled && trSubs ? { face, font: trSubFont.get(), box: trSubBox.get() } : null,
  };
}

/** The user asks for a site's pages to be translated, and not for whatever these lead to. */
function createTranslation(page: GuestPage) {
  // Holds the site that was asked for, not a flag, so whether translation is on depends on where
  // the page is now.
  const origin = createStore(() => '');
  let running = new AbortController();
  // Tells a translator that never worked from one that failed later; only the first case switches
  // translation off.
  let hasWorked = false;
  let firstTexts: ReturnType<typeof setTimeout> | undefined;
  const configure = () => tellPage(page, { configure: settingsFor(origin.getState()) });
  const isOn = () => getTrSettings().trEnabled && origin.getState() === originOf(page.store.getState().url);

  function turn(on: boolean): void {
    // Aborts the requests of the run before, which hold the old signal. The new controller must be
    // in place before the page is configured and asks again.
    running.abort();
    running = new AbortController();
    hasWorked = false;
    origin.setState(on ? originOf(page.store.getState().url) : '');
    // Reads the origin, so it has to come after the origin is set.
    configure();
    clearTimeout(firstTexts);
    if (on) firstTexts = setTimeout(sayNothingToDo, FIRST_TEXTS);
  }

  function sayNothingToDo(): void {
    // Checked again when the timer fires, since the page may have gone to another site or still be
    // loading; then no toast appears.
    if (isOn() && !page.store.getState().loading) useAppStore.getState().showToast(tx('这一页没有找到别的语言的文字'));
  }

  function hear(message: PageMessage, frame: number): Promise<void> {
    // Hover and subtitle requests don't show that the page has texts of its own to translate, so
    // they leave the timer running.
    if (!message.hover && !message.sub) clearTimeout(firstTexts);
    // The origin given here doesn't matter, as only the settings beside it are read.
    const { hover, subtitles, lang } = settingsFor('');
    const sub = subtitles !== null;
    // Taken when the message arrives. A request still waiting for its slot when translation is
    // turned off then reaches the translator with an aborted signal.
    const { signal } = running;
    const onResult = () => (hasWorked = true);
    function onFailure(error: unknown): void {
      reportFailure(error);
      if (!hasWorked && isOn()) turn(false);
    }
    return onPageTranslateRequest(
      {
        ...{ url: page.store.getState().url, hover, sub },
        // Frames of other sites may ask for nothing but subtitles, and only where those are wanted.
        on: isOn() && (sub || !message.sub),
        translate: (items, subtitles) => translateItems(items, lang, { subtitles, signal, onResult, onFailure }),
        fill: (results) => tellPage(page, { fill: results }, frame),
      },
      message,
    );
  }

  return { origin, configure, hear, toggle: () => turn(!isOn()) };
}

type Translation = ReturnType<typeof createTranslation>;

/**
 * Weak, so this map alone keeps no page alive. The map by guest id does, until news of the guest's
 * closing removes its entry.
 */
const ofPages = new WeakMap<GuestPage, Translation>();
const ofGuests = new Map<number, Translation>();
let isListening = false;

function listen(): void {
  isListening = true;
  // These subscriptions are never ended, so this must run once, which the flag ensures.
  const { pageScript, guests } = platform();
  pageScript?.onMessage((guest, message, frame) => message.items && void ofGuests.get(guest)?.hear(message, frame));
  guests?.onNews((guest, news) => 'closed' in news && ofGuests.delete(guest));
  for (const subscribe of [onTrSettings, trSubFace.subscribe, trSubFont.subscribe, trSubBox.subscribe])
    subscribe(() => {
      for (const { configure } of ofGuests.values()) configure();
    });
}

/** Nothing is translated for a page that no toolbar has shown. */
function translationOf(page: GuestPage): Translation {
  const known = ofPages.get(page);
  if (known) return known;
  if (!isListening) listen();
  const translation = createTranslation(page);
  ofPages.set(page, translation);
  // Runs at every change of the page's store, so an id already known is skipped; otherwise each
  // change would send the settings again.
  const follow = ({ id }: { id: number | null }) => {
    if (id === null || ofGuests.has(id)) return;
    ofGuests.set(id, translation);
    translation.configure();
  };
  // Subscribing reports later changes only, so a page that already has its guest is handled here.
  follow(page.store.getState());
  page.store.subscribe(follow);
  return translation;
}

export const canTranslate = (page: GuestPage): boolean =>
  getTrSettings().trEnabled && isWebAddress(page.store.getState().url);

export function toggleTranslation(page: GuestPage): void {
  if (canTranslate(page)) translationOf(page).toggle();
}

export function useIsTranslated(page: GuestPage): boolean {
  // Asking for the translation creates it on the first render, which is how showing a button makes
  // a page known here.
  const origin = useStore(translationOf(page).origin);
  return useStore(page.store, ({ url }) => origin !== '' && originOf(url) === origin);
}
