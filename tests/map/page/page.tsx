import { App, useAppStore } from '@lumivane/ui/app';
import { installAppearance, setAppearance } from '@lumivane/ui/appearance';
import '@lumivane/ui/map';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';
import { type Leaf, libraryOf, manyCards } from './library.ts';

const page = {
  app: useAppStore,
  setAppearance,
  /** Opens a library that holds one set with one map of these cards. */
  async open(cards: Leaf[] | number, floats?: (Leaf & { x: number; y: number })[]): Promise<void> {
    const fs = await libraryOf(typeof cards === 'number' ? manyCards(cards) : cards, floats);
    await useAppStore.getState().init({ ...webPlatform(), fs });
    const [set] = useAppStore.getState().vault?.sets.keys() ?? [];
    useAppStore.getState().openSet(set as string);
    useAppStore.getState().patch({ view: 'map' });
  },
};
export type MapPage = typeof page;
Object.assign(window, { maps: page });

installAppearance();
createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);
