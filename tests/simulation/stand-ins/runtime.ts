// The application's windows, whose pages the simulation runs itself. What else a system offers is not there.
import { openLine } from '../../../packages/runtime/src/messages/index.ts';
import type { AppWindow, WindowEvents, WindowOptions } from '../../../packages/runtime/src/types.ts';
import { createEmitter } from '../../../packages/runtime/src/windows/emitter.ts';
import type { Host } from '../computer.ts';

declare const simulation: Host;

export {
  createReplayBuffer,
  handle,
  listen,
  wrapHandlers,
} from '../../../packages/runtime/src/messages/index.ts';
export type * from '../../../packages/runtime/src/types.ts';

export const getFolder = (name: string): string => `${simulation.folder}/${name}`;
export const isPackaged = (): boolean => false;
export const onApp = (): (() => void) => () => {};
export const origins = {};
export const focusedWindow = (): null => null;
export const showMessage = async (): Promise<number> => 0;
export const showOpenDialog = async (): Promise<string[]> => [];
export const idleSeconds = (): number => 0;
export const showNotification = (): void => {};
export const keyStorage = async (): Promise<string> => 'none';
export const setThemeSource = (): void => {};
export const quit = (): void => {};
export class KeychainRefused extends Error {}

const windows = new Map<number, AppWindow>();
let count = 0;
let all = (): AppWindow[] => [...windows.values()];
let ofPage = (page: number): AppWindow | null => windows.get(page) ?? null;

export const allWindows = (): AppWindow[] => all();
export const windowOfPage = (page: number): AppWindow | null => ofPage(page);

export function replaceWindowList(list: {
  all?: (before: typeof all) => AppWindow[];
  ofPage?: (page: number, before: typeof ofPage) => AppWindow | null;
}): void {
  const [allBefore, ofPageBefore] = [all, ofPage];
  if (list.all) all = () => list.all!(allBefore);
  if (list.ofPage) ofPage = (page) => list.ofPage!(page, ofPageBefore);
}

export function openWindow({ role = '' }: WindowOptions): AppWindow {
  const { tell, on } = createEmitter<WindowEvents>();
  let isDestroyed = false;
  let isLeaving = false;
  const nothing = async () => {};
  const destroy = () => {
    if (isDestroyed) return;
    isDestroyed = true;
    page.end();
    line.close();
    windows.delete(window.id);
    tell('closed');
  };
  const window = {
    id: ++count,
    role,
    isDestroyed: () => isDestroyed,
    isVisible: () => !isDestroyed,
    isFocused: () => false,
    isMinimised: () => false,
    isMaximised: () => false,
    isFullScreen: () => false,
    setTitle() {},
    show: nothing,
    hide: nothing,
    focus: nothing,
    async reload() {
      await line.leave();
      if (!isDestroyed) page.reload();
    },
    close() {
      if (isDestroyed || isLeaving) return;
      const request = {
        held: false,
        hold() {
          request.held = true;
        },
      };
      tell('close', request);
      if (request.held) return;
      isLeaving = true;
      void line.leave().then(destroy);
    },
    destroy,
    send: (channel: string, ...args: unknown[]) => line.send(channel, ...args),
    on,
  } as unknown as AppWindow;
  const line = openLine(window);
  windows.set(window.id, window);
  const page = simulation.openPage(window, line.token, {
    loaded: () => tell('loaded'),
    crashed() {
      line.pageLost();
      tell('crashed');
    },
  });
  return window;
}
