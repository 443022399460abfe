import { type AppState, useAppStore } from '../../frame/app/index.ts';
import { isNarrow, onLayoutChange } from '../../kit/appearance/index.ts';

/** Whether the open set has nothing to read, and cards beside those that each map begins with. The maps tell first. */
function hasOnlyCards({ vault, set }: AppState): boolean {
  if (set === null || vault?.sets.get(set)?.sources.length !== 0) return false;
  const maps = vault.mapsOf(set);
  return maps.some(({ root }) => root.children.length > 0) || vault.known.cardsOf(set).length > maps.length;
}

/**
 * A narrow window has room for one pane: it shows the source in place of source and map, or the map of a set without
 * sources, and both again once it is wide. Gives the function that ends this.
 */
export function keepOnePane(): () => void {
  let narrowed = false;
  const showOne = () => {
    const app = useAppStore.getState();
    app.patch({ view: hasOnlyCards(app) ? 'map' : 'read' });
  };
  const settle = () => {
    const { view, patch } = useAppStore.getState();
    if (isNarrow()) {
      if (view !== 'split') return;
      narrowed = true;
      showOne();
    } else if (narrowed) {
      narrowed = false;
      if (view !== 'note') patch({ view: 'split' });
    }
  };
  const ends = [
    useAppStore.subscribe((now, before) => {
      // Its maps may have to be read first.
      const hasArrived = now.set !== before.set || (before.map === null && now.map !== null);
      // Where there were only cards, nobody has chosen to see the map alone.
      const isOpen = now.view === 'read' || (now.view === 'map' && hasOnlyCards(before));
      if (isNarrow() && hasArrived && isOpen) showOne();
      else if (now.view !== before.view) settle();
    }),
    onLayoutChange(settle),
  ];
  settle();
  return () => {
    for (const end of ends) end();
  };
}
