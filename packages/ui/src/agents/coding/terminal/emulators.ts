import '@xterm/xterm/css/xterm.css';
import { tx } from '@lumivane/core/i18n';
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { onThemeChange } from '../../../kit/appearance/index.ts';
import { copyText, mayTakeFocus } from '../../../kit/controls/index.ts';
import { comboOf, isMac } from '../../../kit/shortcuts/index.ts';
import { blinkCursor } from './blink.ts';
import { prefills } from './open.ts';
import { createWriter, SCROLLBACK, unseen } from './output.ts';
import { terminalTheme } from './theme.ts';

/** One for each terminal key, for the life of the page: panes only borrow its `host`. */
export interface Emulator {
  key: string;
  term: Terminal;
  fit: FitAddon;
  host: HTMLElement;
  show(text: string): void;
  id?: number;
  /** How much of the shell's output it has been given. */
  end: number;
  exited: boolean;
  cwd?: string;
  /** What the user typed while it was being opened. */
  typed: string;
  /** While the terminal is being opened: the events that came before its id. */
  early?: [id: number, apply: (emulator: Emulator) => void][];
  /** Held output is being shown again. The questions in it were answered long ago. */
  replaying?: boolean;
}

const emulators = new Map<string, Emulator>();
const bridge = () => useAppStore.getState().platform!.terminal!;
const ignore = () => {};

function route(id: number, apply: (emulator: Emulator) => void): void {
  for (const emulator of emulators.values()) {
    if (emulator.early) emulator.early.push([id, apply]);
    else if (emulator.id === id) apply(emulator);
  }
}

let installed = false;

function install(): void {
  if (installed) return;
  installed = true;
  Terminal.strings.promptLabel = tx('终端');
  bridge().on({
    data: (id, data, end) =>
      route(id, (emulator) => {
        emulator.show(unseen(data, end, emulator.end));
        emulator.end = Math.max(emulator.end, end);
      }),
    exit: (id, code) =>
      route(id, (emulator) => {
        emulator.exited = true;
        emulator.show(`\r\n\x1b[0;2m${tx('终端已结束（{code}）。按任意键重新开一个终端', { code })}\x1b[0m\r\n`);
      }),
  });
  onThemeChange(() =>
    requestAnimationFrame(() => {
      const theme = terminalTheme();
      for (const { term } of emulators.values()) term.options.theme = theme;
    }),
  );
}

/** False leaves the key to the application. */
function takesKey(term: Terminal, event: KeyboardEvent): boolean {
  const combo = comboOf(event);
  if (isMac()) return !/^(?:Shift\+)?Mod\+[1-9TW]$/.test(combo);
  if (combo !== 'Shift+Mod+C') return !/^Mod\+[1-9]$/.test(combo);
  event.preventDefault();
  if (event.type === 'keydown' && term.hasSelection()) void copyText(term.getSelection());
  return false;
}

function createEmulator(key: string): Emulator {
  const host = Object.assign(document.createElement('div'), { className: 'vt-host' });
  const term = new Terminal({
    fontFamily: "ui-monospace, 'SF Mono', Menlo, 'Cascadia Mono', Consolas, 'PingFang SC', monospace",
    fontSize: 12.5,
    lineHeight: 1.15,
    scrollback: SCROLLBACK,
    macOptionIsMeta: true,
    theme: terminalTheme(),
    // Only web addresses get here. A link's text need not be its address.
    linkHandler: {
      activate: (_, address) => window.open(address, '_blank', 'noopener'),
      hover: (_, address) => host.setAttribute('title', address),
      leave: () => host.removeAttribute('title'),
    },
  });
  blinkCursor(term, host);
  const fit = new FitAddon();
  term.loadAddon(fit);
  const show = createWriter((text, done) => term.write(text, done));
  const emulator: Emulator = { key, term, fit, host, show, end: 0, exited: false, typed: '' };
  term.attachCustomKeyEventHandler((event) => takesKey(term, event));
  term.onData((data) => {
    if (emulator.exited) void connect(emulator, emulator.cwd);
    else if (emulator.early) emulator.typed += data;
    else if (emulator.id && !emulator.replaying) bridge().write(emulator.id, data).catch(ignore);
  });
  term.onResize(() => sendSize(emulator));
  // Another window may show the same shell at another size.
  host.addEventListener('focusin', () => sendSize(emulator));
  return emulator;
}

function sendSize({ id, exited, term }: Emulator): void {
  if (id && !exited) bridge().resize(id, term.cols, term.rows).catch(ignore);
}

export function emulatorOf(key: string): Emulator {
  install();
  const emulator = emulators.get(key) ?? createEmulator(key);
  emulators.set(key, emulator);
  return emulator;
}

/** Start files may read keys of their own, so the command waits for the line editor, or for a second of quiet. */
function typeWhenReady(emulator: Emulator): void {
  const { key, term } = emulator;
  const command = prefills.get(key);
  if (!command) return;
  prefills.delete(key);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const type = () => {
    written.dispose();
    if (emulators.get(key) !== emulator || emulator.exited) return;
    bridge().write(emulator.id!, command).catch(ignore);
    if (mayTakeFocus()) term.focus();
  };
  const wait = () => {
    clearTimeout(timer);
    if (emulator.end > 0) timer = setTimeout(type, term.modes.bracketedPasteMode ? 50 : 1000);
  };
  const written = term.onWriteParsed(wait);
  wait();
}

/** Attaches to the key's running shell, or starts one in the folder. */
export async function connect(emulator: Emulator, folder: string | undefined): Promise<void> {
  if (emulator.early) return;
  const { key, term } = emulator;
  const { cols, rows } = term;
  const early: Emulator['early'] = [];
  emulator.early = early;
  try {
    const { id, cwd, exited, end, buf } = await bridge().open(key, folder ?? null, cols, rows);
    if (emulators.get(key) !== emulator) return;
    Object.assign(emulator, { id, cwd, exited, end, replaying: buf !== '' });
    if (buf) term.write(buf, () => Object.assign(emulator, { replaying: false }));
    for (const [of, apply] of early) if (of === id) apply(emulator);
    if (term.cols !== cols || term.rows !== rows) sendSize(emulator);
    if (emulator.typed) bridge().write(id, emulator.typed).catch(ignore);
    typeWhenReady(emulator);
  } catch (error) {
    if (emulators.get(key) === emulator) emulator.show(`\x1b[31m${cleanErrorText(error)}\x1b[0m\r\n`);
  } finally {
    emulator.early = undefined;
    emulator.typed = '';
  }
}

export async function closeTerminal(key: string): Promise<void> {
  emulators.get(key)?.term.dispose();
  emulators.delete(key);
  await useAppStore.getState().platform?.terminal?.close(key);
}
