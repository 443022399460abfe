/*
 * Starts and stops the glass engine to match the page's mode, and lets React components read the
 * engine while it runs. The first look comes at installation and later ones through
 * `onThemeApplied`. A look loads the engine if it is wanted, aborts the old run, starts the new
 * one and only then calls the listeners.
 */
import { useSyncExternalStore } from 'react';
import { onThemeApplied } from '../appearance/index.ts';

type Engine = typeof import('./engine/index.ts');

let running: { engine: Engine; stop: AbortController } | undefined;
let installed = false;
const listeners = new Set<() => void>();

/** Only Chromium takes an SVG filter as a backdrop filter. Elsewhere the stylesheet's plain blur stays. */
const isWanted = () => document.documentElement.dataset.mode === 'glass' && /Chrome\//.test(navigator.userAgent);

async function follow(): Promise<void> {
  const engine = isWanted() ? await import('./engine/index.ts') : undefined;
  // Asked again because the mode may have changed, or another look may have started the engine,
  // while the import was pending.
  if (isWanted() === (running !== undefined)) return;
  running?.stop.abort();
  running = engine && isWanted() ? { engine, stop: new AbortController() } : undefined;
  running?.engine.startGlass(running.stop.signal);
  for (const listener of listeners) listener();
}

export function installGlass(): void {
  if (installed) return;
  installed = true;
  const look = () => void follow().catch(console.warn);
  onThemeApplied(look);
  look();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The engine, while it runs. */
export const useGlass = (): Engine | undefined => useSyncExternalStore(subscribe, () => running?.engine);
