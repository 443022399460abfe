// The pages of one screen.
import { setTimeout as sleep } from 'node:timers/promises';
import { mt } from '@lumivane/core/i18n';
import type { Guest, GuestDialog } from '@lumivane/runtime/guests';
import { SIZE } from './input.ts';
import { isWebAddress } from './page-text.ts';

const MOST_TABS = 4;
const MOST_RELOADS = 3;
const RELOAD_DELAY = 300;
const BLANK_PATIENCE = 5000;
const REVIVAL = 800;
const MOST_DIALOGS = 20;
const DIALOGS_WITHIN = 10_000;

/** Runs before a page's own scripts. What would ask the person at this computer answers as if they had cancelled. */
const NO_NATIVE_DIALOGS = `(() => {
  const cancelled = () => Promise.reject(new DOMException('The user aborted a request.', 'AbortError'));
  const answers = { print() {}, showOpenFilePicker: cancelled, showSaveFilePicker: cancelled, showDirectoryPicker: cancelled };
  for (const [name, apply] of Object.entries(answers))
    if (typeof window[name] === 'function') window[name] = new Proxy(window[name], { apply });
})()`;

export interface Tab {
  id: string;
  guest: Guest;
  opener?: string;
  usedAt: number;
  /** Its page is not wanted back when its process ends. */
  isLeft?: boolean;
  /** Since it was last sent somewhere. */
  hasDied?: boolean;
}

export interface TabPorts {
  open(): Promise<Guest>;
  note(text: string): void;
  /** In words that may be stored and shown. */
  words(text: string, limit?: number): string;
  changed(): void;
  shown(guest: Guest | undefined): void;
  /** The page has a new document. */
  arrived(guest: Guest): unknown;
  /** The screen is awake and stays so. */
  isLive(): boolean;
  /** Its browser has ended under it. */
  lost(): void;
}

/** Answers at once, since nobody sees a dialog there, and a page stands still until it has its answer. */
function answerDialog({ kind, message, answer }: GuestDialog, id: string, { note, words }: TabPorts): void {
  const isAccepted = kind === 'alert' || kind === 'beforeunload';
  answer(isAccepted);
  if (kind === 'beforeunload') return;
  const text = words(message, 300);
  note(
    isAccepted
      ? mt(`标签页 ${id} 弹了一个提示：「${text}」（已关掉）`, `Tab ${id} showed an alert: "${text}" (closed)`)
      : mt(
          `标签页 ${id} 弹了一个对话框：「${text}」（自动按了取消）`,
          `Tab ${id} showed a dialog: "${text}" (cancelled automatically)`,
        ),
  );
}

async function emptied(guest: Guest): Promise<boolean> {
  // A new page says nothing of its first one.
  if (guest.state.url === '') return guest.send('Page.navigate', { url: 'about:blank' }).then(() => true);
  await guest.load('about:blank');
  const isEmpty = () => guest.state.url === 'about:blank' && !guest.state.loading;
  for (const end = Date.now() + BLANK_PATIENCE; !isEmpty(); await sleep(10)) if (Date.now() > end) return false;
  return true;
}

/**
 * Opens the address as a link on an empty page would. The browser looks at where such a load leads, while one that
 * comes from outside its pages may go anywhere, whatever its name turns out to mean. False for a page that is too busy
 * to be left.
 */
export async function visit(tab: Tab, url: string): Promise<boolean> {
  const { guest } = tab;
  tab.isLeft = true;
  if (!(await emptied(guest))) return false;
  // A page that has just come back to life loses its first load.
  if (tab.hasDied) await sleep(REVIVAL);
  tab.hasDied = false;
  await guest.evaluate(`void location.replace(${JSON.stringify(url)})`, { world: 'visit' });
  return true;
}

export function createTabs(ports: TabPorts, count = 0) {
  const { note, words } = ports;
  const tabs = new Map<string, Tab>();
  let active: Tab | undefined;
  let isClosing = false;

  function activate(id: string): void {
    const tab = tabs.get(id);
    if (!tab) return;
    tab.usedAt = Date.now();
    if (tab === active) return;
    active = tab;
    ports.shown(tab.guest);
    ports.changed();
  }

  async function gone(tab: Tab, wasLost: boolean): Promise<void> {
    if (tabs.get(tab.id) !== tab || isClosing) return;
    if (wasLost) return ports.lost();
    tabs.delete(tab.id);
    if (active === tab) {
      const latest = [...tabs.values()].sort((one, other) => other.usedAt - one.usedAt)[0];
      active = undefined;
      ports.shown(undefined);
      activate((tabs.get(tab.opener ?? '') ?? latest)?.id ?? '');
    }
    // A screen that is awake always has a page.
    if (tabs.size === 0 && ports.isLive()) activate((await open('')).id);
    ports.changed();
  }

  /** Revives a page whose process has died, but not for ever. */
  function followCrashes(tab: Tab): void {
    const { id, guest } = tab;
    let crashes = 0;
    function revive(): void {
      // Another address may have been opened meanwhile.
      if (tabs.get(id) !== tab || guest.isDestroyed() || !guest.state.crashed || tab.isLeft) return;
      if (++crashes > MOST_RELOADS)
        note(mt(`标签页 ${id} 一直崩溃，没有再重开`, `Tab ${id} keeps crashing; not reopened again`));
      else {
        note(mt(`标签页 ${id} 崩溃了，已重新载入`, `Tab ${id} crashed and was reloaded`));
        guest.reload().catch(() => {});
      }
    }
    let hadCrashed = false;
    guest.on('state', () => {
      if (guest.state.crashed && !hadCrashed && !tab.isLeft) setTimeout(revive, RELOAD_DELAY).unref();
      hadCrashed = guest.state.crashed;
      tab.hasDied ||= hadCrashed;
    });
  }

  /** A page that asks without end would keep itself and this process busy for as long as the screen is awake. */
  function followDialogs(tab: Tab): void {
    const { id, guest } = tab;
    let times: number[] = [];
    guest.on('navigated', () => {
      tab.isLeft = false;
    });
    guest.on('dialog', (dialog) => {
      times = [...times.slice(1 - MOST_DIALOGS), Date.now()];
      if (times.length < MOST_DIALOGS || Date.now() - times[0]! > DIALOGS_WITHIN)
        return answerDialog(dialog, id, ports);
      times = [];
      tab.isLeft = true;
      note(mt(`标签页 ${id} 不停地弹对话框，已经停掉`, `Tab ${id} kept showing dialogs and was stopped`));
      guest.send('Page.crash').catch(() => {});
    });
  }

  function adopt(guest: Guest, { id = `t${++count}`, opener }: { id?: string; opener?: string } = {}): Tab {
    const tab: Tab = { id, guest, opener, usedAt: Date.now() };
    tabs.set(id, tab);
    // Behind another page it would stand still.
    guest.keepAwake().catch(() => {});
    guest.resize({ width: SIZE.w, height: SIZE.h, scale: 1 }).catch(() => {});
    guest
      .send('Page.addScriptToEvaluateOnNewDocument', { source: NO_NATIVE_DIALOGS, runImmediately: true })
      .catch(() => {});
    guest.on('fileChooser', () =>
      note(
        mt(
          `标签页 ${id} 想让你选文件上传：屏幕上选不了文件`,
          `Tab ${id} wants you to choose a file to upload: files cannot be chosen on the screen`,
        ),
      ),
    );
    guest.on('navigated', () => ports.arrived(guest));
    guest.on('closed', (wasLost) => void gone(tab, wasLost).catch(() => {}));
    guest.on('state', ports.changed);
    followDialogs(tab);
    followCrashes(tab);
    ports.changed();
    return tab;
  }

  function closeOldest(keep?: string): void {
    const others = [...tabs.values()].filter((tab) => tab !== active && tab.id !== keep);
    const oldest = others.sort((one, other) => one.usedAt - other.usedAt)[0];
    if (!oldest) return;
    const { id, guest } = oldest;
    const address = words(guest.state.url, 120);
    note(
      mt(
        `标签页最多 ${MOST_TABS} 个：关掉了最久没用的 ${id}（${address}）`,
        `At most ${MOST_TABS} tabs: closed the least recently used one, ${id} (${address})`,
      ),
    );
    tabs.delete(id);
    void guest.close();
  }

  async function open(url: string, id?: string): Promise<Tab> {
    if (tabs.size >= MOST_TABS) closeOldest();
    const guest = await ports.open();
    const tab = adopt(guest, { id });
    if (isWebAddress(url)) await visit(tab, url).catch(() => {});
    return tab;
  }

  return {
    activate,
    open,
    active: () => active,
    get: (id: string) => tabs.get(id),
    all: () => [...tabs.values()],
    of: (guest?: Guest) => tabs.values().find((tab) => tab.guest === guest),
    /** How many have been opened, ever: their names are never used again. */
    count: () => count,

    /** A window that a page has opened and can speak to. */
    adoptPopup(guest: Guest, opener?: Tab): void {
      if (tabs.size >= MOST_TABS) closeOldest(opener?.id);
      const { id } = adopt(guest, { opener: opener?.id });
      activate(id);
      note(
        mt(
          `网页开了一个新窗口，在新标签页 ${id} 里（现在显示它）`,
          `The page opened a new window, in the new tab ${id} (now showing)`,
        ),
      );
    },

    async openLink(url: string): Promise<void> {
      const { id } = await open(url);
      activate(id);
      const address = words(url);
      note(
        mt(
          `网页开了新标签页 ${id}（现在显示它）：${address}`,
          `The page opened a new tab, ${id} (now showing): ${address}`,
        ),
      );
    },

    async closeAll(): Promise<void> {
      isClosing = true;
      const closed = [...tabs.values()].map(({ guest }) => guest.close());
      tabs.clear();
      active = undefined;
      ports.shown(undefined);
      isClosing = false;
      await Promise.all(closed);
    },
  };
}

export type Tabs = ReturnType<typeof createTabs>;
