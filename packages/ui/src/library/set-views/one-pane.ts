import { useAppStore } from '../../frame/app/index.ts';
import { isNarrow, onLayoutChange } from '../../kit/appearance/index.ts';

/**
 * A narrow window has room for one pane: it shows the source in place of source and map, and both again once it is
 * wide. Gives the function that ends this.
 */
export function keepOnePane(): () => void {
  let narrowed = false;
  const settle = () => {
    const { view, patch } = useAppStore.getState();
    if (isNarrow()) {
      if (view !== 'split') return;
      narrowed = true;
      patch({ view: 'read' });
    } else if (narrowed) {
      narrowed = false;
      if (view !== 'note') patch({ view: 'split' });
    }
  };
  const ends = [useAppStore.subscribe((now, before) => now.view !== before.view && settle()), onLayoutChange(settle)];
  settle();
  return () => {
    for (const end of ends) end();
  };
}
