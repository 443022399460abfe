import type { Rights } from './rights.ts';

export interface TermInfo {
  id: number;
  key: string;
  /** Where the shell was started. */
  cwd: string;
  /** The length of all output so far, by which a page drops what it has already. */
  end: number;
  /** The most recent output. */
  buf: string;
  exited: boolean;
  code?: number;
}

/** A running terminal that no window has open. */
export interface LeftTerminal extends Pick<TermInfo, 'key' | 'cwd'> {
  /** What runs in it besides its shell. */
  program?: string;
}

export interface TerminalRequests {
  /** Attaches to the key's running terminal, or starts one. */
  'terminal:open': (key: string, cwd: string | null, cols: number, rows: number) => TermInfo;
  'terminal:restart': (key: string, cwd: string | null, cols: number, rows: number) => TermInfo;
  'terminal:write': (id: number, data: string) => void;
  'terminal:resize': (id: number, cols: number, rows: number) => void;
  'terminal:close': (key: string) => void;
  'terminal:left': () => LeftTerminal[];
}

export const rights: Rights<TerminalRequests> = {
  'terminal:open': 'never',
  'terminal:restart': 'never',
  'terminal:write': 'never',
  'terminal:resize': 'never',
  'terminal:close': 'never',
  'terminal:left': 'never',
};

/** To the windows that have opened the terminal. */
export interface TerminalEvents {
  'terminal:data': [id: number, data: string, end: number];
  'terminal:exit': [id: number, code: number];
}
