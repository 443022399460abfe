import { useAppStore } from '../app/index.ts';
import { readingPlaces } from './reading-places.ts';
import { recordPlace, registerNavSource, setCurrentKey } from './sources.ts';

let installed = false;

/** Begins to note where the user goes. Conversations, bots and the browser register places of their own. */
export function installNavHistory(): void {
  if (installed) return;
  installed = true;
  setCurrentKey(() => useAppStore.getState().mode);
  registerNavSource('reading', readingPlaces);
  useAppStore.subscribe((now, before) => {
    if (now.mode !== before.mode || now.screen !== before.screen) recordPlace();
  });
}
