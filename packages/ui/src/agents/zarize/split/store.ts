import { isRecord } from '@lumivane/core/formats';
import { create } from 'zustand';
import { preference } from '../../../kit/preferences/index.ts';
import { sessionKey, setActiveChat, splitKey, useChatStore, VIBE } from '../../chat/index.ts';
import { isLayoutId, LAYOUTS, type LayoutId } from './layouts.ts';

export interface VibeSplit {
  layout: LayoutId;
  /** Session keys; none with the layout `one`. */
  panes: string[];
  focus: number;
  /** By the place of a split in its layout, the shares of its parts. */
  sizes: Record<string, unknown>;
}

const stored = preference<Record<string, unknown>>('vibe-split', {}, (value) => (isRecord(value) ? value : undefined));

export function loadVibeSplit(record = stored.get()): VibeSplit {
  const sizes = isRecord(record.sizes) ? record.sizes : {};
  const layout = isLayoutId(record.layout) ? record.layout : 'one';
  const ids: string[] = Array.isArray(record.panes) ? record.panes.filter((id) => id && typeof id === 'string') : [];
  if (layout === 'one' || ids.length !== LAYOUTS[layout].panes || new Set(ids).size !== ids.length) {
    return { layout: 'one', panes: [], focus: 0, sizes };
  }
  const focus = typeof record.focus === 'number' && ids[record.focus] !== undefined ? record.focus : 0;
  return { layout, panes: ids.map((id) => sessionKey(VIBE, id)), focus, sizes };
}

export const useVibeSplitStore = create<VibeSplit>(() => loadVibeSplit());

/** `make` gives the chat of each pane that has to be added. The focused chat stays on screen. */
export function setVibeSplitLayout(layout: LayoutId, make: () => string): void {
  const now = useVibeSplitStore.getState();
  const active = useChatStore.getState().active[VIBE];
  const count = LAYOUTS[layout].panes;
  const before = now.layout === 'one' ? (active ? [active] : []) : now.panes;
  const panes = before.slice(0, count);
  let { focus } = now;
  if (focus >= count) {
    panes[count - 1] = before[focus]!;
    focus = count - 1;
  }
  if (panes.length < count && layout !== 'one') focus = panes.length;
  while (panes.length < count) panes.push(make());
  useVibeSplitStore.setState(layout === 'one' ? { layout, panes: [], focus: 0 } : { layout, panes, focus });
  setActiveChat(VIBE, panes[focus]!);
}

/**
 * Keeps the active chat in the focused pane, fills the pane of a deleted chat, and stores the layout. Gives the function
 * that ends this.
 */
export function keepSplit(make: () => string): () => void {
  const follow = () => {
    const { layout, panes, focus } = useVibeSplitStore.getState();
    const active = useChatStore.getState().active[VIBE];
    if (layout === 'one' || !active || panes[focus] === active) return;
    const at = panes.indexOf(active);
    useVibeSplitStore.setState(at < 0 ? { panes: panes.with(focus, active) } : { focus: at });
  };
  const ends = [
    useVibeSplitStore.subscribe((split) =>
      stored.set({ ...split, panes: split.panes.map((key) => splitKey(key).chatId) }),
    ),
    useChatStore.subscribe((now, before) => {
      const gone = useVibeSplitStore.getState().panes.filter((key) => before.sessions[key] && !now.sessions[key]);
      for (const key of gone) {
        const fresh = make();
        useVibeSplitStore.setState(({ panes }) => ({ panes: panes.map((pane) => (pane === key ? fresh : pane)) }));
      }
      if (now.active[VIBE] !== before.active[VIBE]) follow();
    }),
  ];
  follow();
  return () => {
    for (const end of ends) end();
  };
}
