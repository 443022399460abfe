import { setTimeout as sleep } from 'node:timers/promises';
import type { GuestInput, GuestNews, GuestOrder, GuestPaste, GuestRoom, GuestStatus } from '@lumivane/core/channels';
import { createQueue } from '@lumivane/core/queue';
import { type AppWindow, showOpenDialog } from '@lumivane/runtime';
import type { Clipping, Guest, GuestDialog, GuestFrame } from '@lumivane/runtime/guests';
import { sendTo } from '../channels/index.ts';
import { cdpInput, cdpSend } from './input.ts';

export const VIEW_WORLD = 'view';

/** A window that paints nothing, such as a minimised one, still gets a frame now and then. */
const PAINT_PATIENCE = 1000;
/** One is made, one on its way and one being drawn. */
const FRAMES_AHEAD = 3;
/** For how long a docked page stays above a menu, while its picture is on the way. */
const HANDOVER = 150;
const COPY_DELAYS = [30, 600];
/** For how long a new tab is taken for the answer to a click. */
const CLICK_ECHO = 3000;
const DRAG_COPY = 1;
/** A page that takes longer to say whether it would lose something is stuck. */
const STUCK_AFTER = 2000;
/** So many files may follow one act of the user. */
const FREE_DOWNLOADS = 3;
const NOTHING: Clipping = { text: '', html: '' };

/** One use at a time: what is being pasted must not be taken for something copied. */
const withClipboard = createQueue();

export type GuestView = ReturnType<typeof createView>;

/** Joins a guest to the window that shows it. */
export function createView(guest: Guest, window: AppWindow) {
  const { clipboard, canDock } = guest.session;
  const tell = (news: GuestNews) => sendTo(window, 'guest:news', guest.id, news);
  const dialogs: GuestDialog[] = [];
  const unpainted: (() => void)[] = [];
  let room: GuestRoom | null = null;
  let shownAt = 0;
  let fullScreen = false;
  /** The page's CSS pixels in one of the view's, before zoom. */
  let factor = 1;
  let awake: Disposable | undefined;
  let stopStream: (() => void) | undefined;
  let shown = Promise.resolve();
  /** Where a list or picker is open, and where the caret is. */
  let choiceFrame: GuestFrame | undefined;
  let caretFrame: GuestFrame | undefined;
  let backgroundClickAt = 0;
  let downloads = { acts: 0, count: 0 };
  let moreDownloads: Promise<boolean> | undefined;
  /** Asked by us, not by the page. */
  let asked: { kind: 'beforeunload' | 'downloads'; answer(accepted: boolean): void } | undefined;
  const touched = new Set<GuestFrame>();
  let leaving: Promise<boolean> | undefined;

  function status(): GuestStatus {
    const [first] = dialogs;
    const question = first
      ? { kind: first.kind, url: first.url, message: first.message, preset: first.preset }
      : asked
        ? { kind: asked.kind, url: guest.state.url, message: '', preset: '' }
        : null;
    return { ...guest.state, fullScreen, touched: touched.size > 0, question };
  }
  const tellStatus = () => tell({ status: status() });

  function ask(kind: 'beforeunload' | 'downloads'): Promise<boolean> {
    asked?.answer(false);
    return new Promise((resolve) => {
      function answer(accepted: boolean): void {
        asked = undefined;
        tellStatus();
        resolve(accepted);
      }
      asked = { kind, answer };
      tellStatus();
    });
  }

  async function wouldLose(): Promise<boolean> {
    const answers = Array.from(touched, (frame) => frame.evaluate('wouldLose()').catch(() => false));
    // What is touched in a frame counts for the page around it.
    if (touched.size > 0) answers.push(guest.evaluate('wouldLose()', { world: VIEW_WORLD }).catch(() => false));
    return Promise.race([Promise.all(answers).then((all) => all.includes(true)), sleep(STUCK_AFTER, false)]);
  }

  function paint(jpeg: Uint8Array): Promise<void> {
    sendTo(window, 'guest:frame', guest.id, jpeg);
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, PAINT_PATIENCE);
      unpainted.push(() => {
        clearTimeout(timer);
        resolve();
      });
    });
  }

  function endStream(): void {
    stopStream?.();
    stopStream = undefined;
  }

  /** A docked page would lie above everything of ours, so a covered one is shown as a picture too. */
  async function apply(place: GuestRoom | null): Promise<void> {
    if (!place) {
      endStream();
      await guest.dock(null);
      awake?.[Symbol.dispose]();
      awake = undefined;
      return;
    }
    awake ??= await guest.keepAwake();
    factor = await guest.resize({ ...place, fullScreen });
    if (canDock && !place.covered) {
      const hasDocked = await guest.dock({ window, place }).then(() => true, console.error);
      if (hasDocked) return endStream();
    }
    if (stopStream) return;
    const first = Promise.withResolvers<void>();
    stopStream = guest.stream((jpeg) => paint(jpeg).then(first.resolve), { ahead: FRAMES_AHEAD });
    if (canDock) await Promise.race([first.promise, sleep(HANDOVER)]);
    await guest.dock(null);
  }

  function show(wanted: GuestRoom | null): Promise<void> {
    if (wanted && !room) shownAt = performance.now();
    room = wanted;
    shown = shown.then(() => (room === wanted && !guest.isDestroyed() ? apply(room) : undefined)).catch(console.error);
    return shown;
  }

  /** Whatever the page has copied in answer to the user moves on to the system's clipboard. */
  async function carryClipboard(): Promise<void> {
    for (const delay of clipboard ? COPY_DELAYS : []) {
      await sleep(delay);
      await withClipboard(async () => {
        const copied = await clipboard!.read();
        if (!copied?.text) return;
        await clipboard!.write(NOTHING);
        tell({ copied });
      });
    }
  }

  async function command(name: string): Promise<void> {
    await cdpSend(guest, 'Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [name] });
  }

  /** A browser's own clipboard takes no pictures from us, so the page is handed one by script. */
  async function paste({ text, html, image }: GuestPaste): Promise<void> {
    if (clipboard && image && !text) {
      const given = [image.name, image.type, Buffer.from(image.bytes).toString('base64')];
      const call = `pasteImage(...${JSON.stringify(given)})`;
      // Only the frame with the focus takes it.
      const inFrame = caretFrame?.isMain === false && caretFrame.evaluate(call);
      return void (await Promise.allSettled([inFrame, guest.evaluate(call, { world: VIEW_WORLD })]));
    }
    await withClipboard(async () => {
      await clipboard?.write({ text, html });
      await command('paste').finally(() => clipboard?.write(NOTHING));
    });
  }

  async function drop(x: number, y: number, files: string[]): Promise<void> {
    const data = { items: [], files, dragOperationsMask: DRAG_COPY };
    for (const type of ['dragEnter', 'dragOver', 'drop'])
      await cdpSend(guest, 'Input.dispatchDragEvent', { type, x, y, data });
  }

  async function input(given: GuestInput): Promise<void> {
    const { mouse, keyEvent, text } = cdpInput(guest);
    const scale = factor / guest.state.zoom;
    if ('mouse' in given) {
      const { x, y, dx = 0, dy = 0, kind, button, mods = [] } = given.mouse;
      const isForTab = button === 'middle' || mods.includes('control') || mods.includes('meta');
      if (kind === 'up') backgroundClickAt = isForTab && !mods.includes('shift') ? Date.now() : 0;
      await mouse({ ...given.mouse, x: x * scale, y: y * scale, dx: dx * scale, dy: dy * scale }, true);
      if (kind === 'up') carryClipboard().catch(() => {});
    } else if ('key' in given) {
      const { kind, key, mods = [] } = given.key;
      await keyEvent(given.key);
      if (kind === 'down' && (key === 'Enter' || mods.some((mod) => mod !== 'shift'))) carryClipboard().catch(() => {});
    } else if ('composing' in given) {
      const end = given.composing.length;
      await cdpSend(guest, 'Input.imeSetComposition', {
        text: given.composing,
        selectionStart: end,
        selectionEnd: end,
      });
    } else if ('text' in given) await text(given.text);
    else if ('paste' in given) await paste(given.paste);
    else if ('drop' in given) await drop(given.drop.x * scale, given.drop.y * scale, given.drop.files);
    else if ('pick' in given) await choiceFrame?.evaluate(`pick(${JSON.stringify(given.pick)})`, { userGesture: true });
    else if ('command' in given) {
      await command(given.command);
      carryClipboard().catch(() => {});
    } else if ('choose' in given) await choiceFrame?.evaluate(`choose(${Number(given.choose)})`, { userGesture: true });
    else await guest.evaluate('document.fullscreenElement && document.exitFullscreen()', { world: VIEW_WORLD });
  }

  async function revisit(url: string): Promise<void> {
    const { currentIndex, entries } = await guest.send('Page.getNavigationHistory');
    const [nearest] = (entries as { id: number; url: string }[])
      .flatMap((entry, at) => (entry.url === url ? [{ entryId: entry.id, away: Math.abs(at - currentIndex) }] : []))
      .sort((a, b) => a.away - b.away);
    if (nearest) await guest.send('Page.navigateToHistoryEntry', { entryId: nearest.entryId });
    else await guest.load(url);
  }

  async function order(given: GuestOrder): Promise<void> {
    if ('load' in given) {
      downloads.count = 0;
      await guest.load(given.load);
    } else if ('go' in given) await guest.go(given.go < 0 ? -1 : 1);
    else if ('revisit' in given) await revisit(given.revisit);
    else if ('reload' in given) await guest.reload(given.reload.ignoreCache);
    else if ('stop' in given) await guest.stop();
    else if ('zoom' in given) await guest.setZoom(given.zoom);
    else if ('answer' in given) {
      const { accepted, text, password } = given.answer;
      if (dialogs[0]) dialogs[0].answer(accepted, text, password);
      else asked?.answer(accepted);
    } else await guest.close();
  }

  function setFullScreen(on: boolean): void {
    if (fullScreen === on) return;
    fullScreen = on;
    tellStatus();
    void show(room && { ...room });
  }

  guest.on('state', tellStatus);
  guest.on('navigated', () => {
    setFullScreen(false);
    touched.clear();
    if (asked?.kind === 'beforeunload') asked.answer(true);
    if (!asked) moreDownloads = undefined;
  });
  guest.on('dialog', (dialog) => {
    dialogs.push(dialog);
    tellStatus();
  });
  guest.on('dialogClosed', (dialog) => {
    if (dialogs.includes(dialog)) dialogs.splice(dialogs.indexOf(dialog), 1);
    tellStatus();
  });
  guest.on('fileChooser', async ({ multiple, choose }) => {
    const paths = room ? await showOpenDialog(window, { multiple }) : [];
    if (paths.length > 0) await choose(paths).catch(console.error);
  });
  guest.on('closed', (lost) => {
    endStream();
    asked?.answer(asked.kind === 'beforeunload');
    tell({ closed: { lost } });
  });

  return {
    guest,
    window,
    status,
    /** When it was last put before the user. */
    shownAt: () => shownAt,
    show,
    order,
    /** A page that is stuck or gone takes no input, and that is no error of the view. */
    input: (given: GuestInput) => input(given).catch(() => {}),
    painted: () => unpainted.shift()?.(),
    wantsBackgroundTab: (): boolean => Date.now() - backgroundClickAt < CLICK_ECHO,
    /** A page that goes on downloading by itself has to ask, once for each document. */
    async mayDownload(): Promise<boolean> {
      const acts = cdpInput(guest).acts();
      downloads = { acts, count: acts === downloads.acts ? downloads.count + 1 : 1 };
      if (downloads.count <= FREE_DOWNLOADS) return true;
      moreDownloads ??= ask('downloads');
      return moreDownloads;
    },
    /** Whether the page would lose nothing or, if it `asks`, the user leaves it all the same. */
    async mayLeave(asks: boolean): Promise<boolean> {
      if (!(await wouldLose())) return true;
      if (!asks) return false;
      leaving ??= ask('beforeunload').finally(() => {
        leaving = undefined;
      });
      return leaving;
    },
    /** The one that the page waits on. */
    dialog: (): GuestDialog | undefined => dialogs[0],

    hearScript(text: string, frame: GuestFrame): void {
      const news = JSON.parse(text);
      if (news.list || news.picker) choiceFrame = frame;
      if ('caret' in news) caretFrame = frame;
      const point = news.caret ?? news.at;
      const scale = guest.state.zoom / factor;
      if (point) Object.assign(point, { x: point.x * scale, y: point.y * scale });
      if (news.touched) {
        touched.add(frame);
        tellStatus();
      } else if ('fullScreen' in news) setFullScreen(news.fullScreen);
      else if (room) tell(news);
    },
  };
}
