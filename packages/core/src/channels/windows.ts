import type { Rights } from './rights.ts';

export type WindowAction = 'min' | 'max' | 'close' | 'state' | 'full';
export type ThemeSource = 'system' | 'light' | 'dark';
export type MenuCommand =
  'undo' | 'redo' | 'close' | 'save-all' | 'check-update' | 'nav.back' | 'nav.forward' | 'win.full' | 'win.unfull';

/** What the application's menu asks of the main process: the window's editing, its view, and the end of it all. */
export type WindowCommand =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'pasteAndMatchStyle'
  | 'delete'
  | 'selectAll'
  | 'actualSize'
  | 'larger'
  | 'smaller'
  | 'fullScreen'
  | 'quit';

export interface WindowRequests {
  'win:new': () => void;
  'win:close': () => void;
  /**
   * Whether the page holds unsaved words. After `save-all` it is the answer: false lets the window go, and `asking`
   * says that the user is being asked.
   */
  'win:unsaved': (unsaved: boolean | 'asking') => void;
  'win:theme': (source: ThemeSource) => void;
  'win:buttons': (visible: boolean) => void;
  'win:lights': (y: number) => void;
  'win:ctl': (action: WindowAction) => boolean;
  /** `fullScreen` enters it or leaves it. */
  'win:command': (command: WindowCommand) => void;
  'schedules:loginItem': (on?: boolean) => boolean;
}

export const rights: Rights<WindowRequests> = {
  'win:new': 'never',
  'win:close': 'never',
  'win:unsaved': 'never',
  'win:theme': 'ignored',
  'win:buttons': 'operate',
  'win:lights': 'never',
  'win:ctl': 'operate',
  'win:command': 'never',
  'schedules:loginItem': 'operate',
};

export interface WindowEvents {
  'win:maxed': [maximised: boolean];
  'win:full': [fullScreen: boolean];
  'menu:command': [command: MenuCommand];
  /** From the page's own end of the line: false when the main process has been out of reach for some seconds. */
  'runtime:connection': [isConnected: boolean];
  'chat:windows': [count: number];
}
