import type { AdWindow, DesktopElement } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';

/** One reading of a program. */
export interface Snap {
  app: string;
  window?: string;
  /** Of that window. */
  title?: string;
  /** What was read in place of the window, such as an open menu. */
  surface?: string;
  elements: Map<string, DesktopElement>;
  /** With the texts between them, in their order. */
  shown: DesktopElement[];
  /** When it was read. */
  at: number;
  bounds?: Map<string, Rect>;
}

/** A picture that the model got, to turn its points back into places on the screen. */
export interface Shot {
  origin: { x: number; y: number };
  /** Pixels of the picture for each point of the area. */
  f: number;
  size: { width: number; height: number };
  /** The windows at that moment, of whole screens only. */
  wins?: AdWindow[];
}

/** What one window showed that its steps are judged by. */
export interface WinView {
  secure: boolean;
  dialog: boolean;
  els: Map<string, DesktopElement>;
  at: number;
  listed: boolean;
}

export interface View {
  /** Null after a reading that found none, absent when nothing is known. */
  focused?: DesktopElement | null;
  wins: Map<string, WinView>;
  rest?: { secure: boolean; dialog: boolean };
}

/** What belongs to one conversation, or one chat of a bot. */
export interface KeyState {
  readonly key: string;
  session?: Promise<string | undefined>;
  snaps: Map<string, Snap>;
  /** Of each program by its key. */
  latest: Map<string, string>;
  shots: Map<string, Shot>;
  views: Map<string, View>;
  lastScreen?: string;
  /** The generation of the tool's host in which the pointer was drawn. */
  cursorEpoch?: number;
  ac: AbortController;
  dead: boolean;
}

export function createKeys() {
  const keys = new Map<string, KeyState>();
  return {
    /** Take it before the first wait: a conversation that ends meanwhile leaves a dead one behind. */
    state(key: string): KeyState {
      const found = keys.get(key);
      if (found) return found;
      const made: KeyState = {
        key,
        snaps: new Map(),
        latest: new Map(),
        shots: new Map(),
        views: new Map(),
        ac: new AbortController(),
        dead: false,
      };
      keys.set(key, made);
      return made;
    },
    /** Makes none. */
    find: (key: string): KeyState | undefined => keys.get(key),
    all: (): KeyState[] => [...keys.values()],
    remove(key: string): KeyState | undefined {
      const state = keys.get(key);
      keys.delete(key);
      return state;
    },
  };
}

export const sigOf = ({ ac }: KeyState, signal?: AbortSignal): AbortSignal =>
  signal ? AbortSignal.any([signal, ac.signal]) : ac.signal;
