/*
 * Loads the program of a page into a life and globals of its own, and brings it to where a person
 * can use the conversation. `load` and `show` serve windows and phones alike; `openWindowPage`
 * adds a window's line to the main process and its reloading. `page.ui` is set as the last step of
 * `show` and cleared when the page ends, so its presence means that people can act there.
 */
import type { AppWindow } from '../../packages/runtime/src/types.ts';
import { createStorage, type Profile, pageGlobals } from './browser.ts';
import { type Clock, consoleOf, createLife, type Life } from './clock.ts';
import { createLine, type Line } from './line.ts';
import type { Globals } from './program.ts';

type Program = typeof import('./page.ts');
type Platform = ReturnType<Program['desktopPlatform']>;

export const CHAT = 'chat1';
export const KEY = `.vibe::${CHAT}`;

export interface Page {
  name: string;
  /** What a person can do there, once the page shows the conversation. */
  ui?: Program;
  /** Its connection to the main process. */
  line?: Line;
}

export interface PagePorts {
  clock: Clock;
  chance(n: number): number;
  start(globals: Globals): Program;
  /** Hears all that pages and the main process say to each other. */
  hear?(text: string): void;
}

/**
 * Without a hearer this gives undefined, and the line then composes no text. The remainder keeps
 * the last seven digits of the time: 1700000012345 becomes 12345.
 */
export const listenTo = ({ clock, hear }: PagePorts, { name }: Page) =>
  hear && ((text: string) => hear(`${clock.now() % 1e7} ${name} ${text}`));

/** One load of a page. */
export function load(
  { clock, chance, start, hear }: PagePorts,
  profile: Profile,
  more: Pick<Parameters<typeof pageGlobals>[0], 'sessionStorage' | 'reload'>,
  Socket?: (life: Life) => unknown,
) {
  const life = createLife(clock);
  const random = () => chance(2 ** 30) / 2 ** 30;
  const console = consoleOf(hear);
  const globals = pageGlobals({ life, profile, random, console, ...more, WebSocket: Socket?.(life) });
  const end = () => {
    life.end();
    profile.left(life);
  };
  return { life, globals, program: start(globals), end };
}

export const lasting = (life: Life, ms: number) => new Promise<void>((resolve) => void life.later(ms, resolve));

/** What the interface does as it opens, and as it shows a conversation. */
export async function show(page: Page, ui: Program, platform: Platform, life: Life): Promise<void> {
  // Where it can't be opened, people try again.
  while (!(await platform.currentVault!().catch(() => null))) await lasting(life, 1000);
  ui.useAppStore.setState({ platform, vault: { fs: platform.fs, subscribe: () => () => {} } } as never);
  platform.onMenu?.((command: string) => void (command === 'save-all' && ui.saveAll()));
  // Tells only of changes between none and some: sizes 1, 2, 0 report true, nothing, false.
  let isReported = false;
  ui.useUnsaved.subscribe(({ size }) => {
    if (size > 0 === isReported) return;
    isReported = size > 0;
    platform.reportUnsaved?.(isReported);
  });
  ui.wireAgentBridge(platform);
  ui.followRestored();
  while (!(await ui.openChat('.vibe', CHAT))) await lasting(life, 1000);
  void ui.recallDraft(KEY);
  ui.returnUnsent(KEY).catch(() => {});
  page.ui = ui;
}

export interface WindowPorts extends PagePorts {
  computer: Life;
  profile: Profile;
  accept(address: string, socket: Line['socket']): void;
  loaded(): void;
}

/** The page of a window of the computer. */
export function openWindowPage(window: AppWindow, token: string, ports: WindowPorts) {
  const { computer, chance, profile } = ports;
  // Made outside `begin`, so that it outlasts reloads of this window, as session storage does in a
  // browser.
  const sessionStorage = createStorage();
  const page: Page & { end(): void; reload(): void } = {
    name: `window ${window.id}`,
    end: () => {},
    reload() {
      page.end();
      begin();
    },
  };
  function begin(): void {
    const { life, program, end } = load(ports, profile, { sessionStorage, reload: () => void window.reload() });
    // Replaced at each load, as it must end the life of that load and no other.
    page.end = () => {
      end();
      page.ui = undefined;
      page.line?.break();
    };
    const channel = program.openChannel((again) => {
      const line = createLine(computer, life, () => chance(3), listenTo(ports, page));
      const heard = { open: () => {}, close: () => {}, message: (_: { data: string | ArrayBuffer }) => {} };
      // A Buffer may be a view into a larger shared block. The copy has a block of just its own
      // length, so the page gets these bytes and no neighbours.
      line.pageEnd.message = (data) =>
        heard.message({ data: typeof data === 'string' ? data : (Uint8Array.from(data).buffer as ArrayBuffer) });
      line.pageEnd.close = () => heard.close();
      // The caller can add its listeners only once it has the returned object, hence the wait. The
      // main process accepts the socket before the page hears `open`, so it is there for the first
      // message.
      life.later(1, () => {
        ports.accept(`${token}${again ? '?again' : ''}`, line.socket);
        heard.open();
      });
      page.line = line;
      const addEventListener = (type: 'open', listener: () => void) => void Object.assign(heard, { [type]: listener });
      return { send: line.say, addEventListener } as never;
    });
    program.leaveInOrder(channel);
    const platform = program.desktopPlatform(program.makeApi(channel, 'linux'));
    show(page, program, platform, life).catch(() => {});
    life.later(5, ports.loaded);
  }
  begin();
  return page;
}
