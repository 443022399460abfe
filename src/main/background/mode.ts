import type { AppWindow } from '@lumivane/runtime';

export type ModeWindow = Pick<
  AppWindow,
  'on' | 'isDestroyed' | 'isVisible' | 'isFullScreen' | 'setFullScreen' | 'show' | 'hide' | 'close'
>;

export interface ModePorts<W extends ModeWindow> {
  /** The user's library windows. */
  windows(): W[];
  openWindow(): void;
  /** Whether the application goes on when its last window is closed. */
  mustStay(): Promise<boolean>;
  /** Whether the user is in the middle of something that would end with the application. */
  hasOpenWork(): boolean;
  /** What the user wants to become of that when they close the last window. */
  askAboutWork(window: W): Promise<'background' | 'end' | 'cancel'>;
  /** The icon, or whatever else leads back while no window is visible, and whether the user has just closed the last. */
  showWayBack(isNew: boolean): void;
  refreshWayBack(): void;
  hideWayBack(): void;
}

const tickEvery = 30_000;
/** Hidden earlier, a full-screen window leaves its empty space behind on some desktops. */
const afterFullScreen = 400;

/** Hides the last window in place of closing it, as long as there is work that must go on. */
export function createBackgroundMode<W extends ModeWindow>(ports: ModePorts<W>) {
  let quitting = false;
  let timer: NodeJS.Timeout | undefined;
  /** Windows whose closing has been decided. */
  const leaving = new WeakSet<W>();
  const deciding = new WeakSet<W>();
  const staying = () => ports.windows().filter((window) => !leaving.has(window));

  function enter(isNew = false): void {
    if (timer) return;
    timer = setInterval(check, tickEvery);
    ports.showWayBack(isNew);
  }

  function leave(): void {
    if (!timer) return;
    clearInterval(timer);
    timer = undefined;
    ports.hideWayBack();
  }

  function letGo(window: W): void {
    leaving.add(window);
    window.close();
  }

  async function toBackground(window: W): Promise<void> {
    if (window.isFullScreen()) {
      await window.setFullScreen(false);
      await new Promise((resolve) => setTimeout(resolve, afterFullScreen));
    }
    if (window.isDestroyed()) return;
    await window.hide();
    enter(true);
  }

  async function decide(window: W): Promise<void> {
    const isReplaced = () => staying().some((other) => other !== window && other.isVisible());
    let wish: 'background' | 'end' | 'cancel' = (await ports.mustStay()) ? 'background' : 'end';
    if (window.isDestroyed()) return;
    if (wish === 'end' && !isReplaced() && ports.hasOpenWork()) wish = await ports.askAboutWork(window);
    if (window.isDestroyed() || wish === 'cancel') return;
    if (wish === 'background' && !isReplaced()) await toBackground(window);
    else letGo(window);
  }

  /** Ends background mode when a window is visible again or nothing is left to do. */
  async function check(): Promise<void> {
    if (!timer) return;
    const stay = (await ports.mustStay()) || ports.hasOpenWork();
    if (!timer) return;
    if (staying().some((window) => window.isVisible())) leave();
    else if (stay) ports.refreshWayBack();
    else {
      leave();
      staying().forEach(letGo);
    }
  }

  return {
    enter,
    check,
    refresh(): void {
      if (timer) ports.refreshWayBack();
    },
    quit: () => {
      quitting = true;
    },

    /** Attached to every library window when it is made. */
    keepOnClose(window: W): void {
      if (window.isVisible()) leave();
      window.on('show', leave);
      window.on('close', (request) => {
        if (quitting || request.held || leaving.has(window)) return;
        if (staying().some((other) => other !== window)) {
          leaving.add(window);
          return;
        }
        request.hold();
        if (deciding.has(window)) return;
        deciding.add(window);
        void decide(window).finally(() => deciding.delete(window));
      });
      window.on('closed', () => {
        const left = staying();
        if (quitting || left.length === 0 || left.some((other) => other.isVisible())) return;
        // The last visible one is gone, and hidden ones alone must neither be out of reach nor stay for nothing.
        enter();
        void check();
      });
    },

    /** Gives the user a window again, the same one that was hidden where there is one. */
    async bringBack(): Promise<void> {
      const windows = staying();
      if (windows.some((window) => window.isVisible())) return;
      const [hidden] = windows;
      if (hidden) await hidden.show();
      else ports.openWindow();
      leave();
    },
  };
}
