import { appToolDecl } from '@lumivane/ai/library-tools';
import { setAppMode, useAppStore } from '../../../frame/app/index.ts';
import type { ToolCall } from '../../chat/index.ts';

/** The library tools begin their answer with the map that they worked on, or with one line before it. */
const MAP_KEY = /^(?:.*\n)?.*[(（]map: (.+)[)）]$/m;

/** What shows the map of a library tool's call in reading mode, as long as there is that map. */
export function mapOpener({ name, status, kvr }: ToolCall): (() => void) | undefined {
  if (status !== 'ok' || name === 'app_state' || !appToolDecl(name)) return undefined;
  const found = MAP_KEY.exec(kvr?.out?.slice(0, 1000) ?? '');
  const key = found?.index === 0 ? found[1]! : '';
  const set = useAppStore.getState().vault?.map(key)?.set;
  if (set === undefined) return undefined;
  return () => {
    const { vault, openSet, patch, view } = useAppStore.getState();
    if (!vault?.map(key)) return;
    setAppMode('reading');
    openSet(set);
    const hasSource = useAppStore.getState().source !== null;
    const shown = view === 'read' ? 'split' : view;
    patch({ map: key, node: null, card: null, multi: [], view: shown === 'split' && !hasSource ? 'map' : shown });
  };
}
