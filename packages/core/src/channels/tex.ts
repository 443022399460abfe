import type { Rights } from './rights.ts';

export type TexEngine = 'tectonic' | 'latexmk' | 'xelatex' | 'pdflatex';

export interface TexResult {
  ok: boolean;
  pdf?: Uint8Array;
  /** The end of what the engine printed, or what kept it from running. */
  log: string;
  engine?: TexEngine;
}

export interface TexRequests {
  'tex:engine': () => TexEngine | null;
  /** Takes a library path. Nothing is written into the library. */
  'tex:compile': (path: string) => TexResult;
  /** Stops the compilations of that source, which then fail. */
  'tex:cancel': (path: string) => void;
}

export const rights: Rights<TexRequests> = {
  'tex:engine': 'operate',
  'tex:compile': 'operate',
  'tex:cancel': 'operate',
};
