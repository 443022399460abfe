import '@lumivane/ui/library/reading/register';
import '@lumivane/ui/library/map/register';
import '@lumivane/ui/library/set-views/register';
import type { Card, MapNode, MindMap } from '@lumivane/core/formats';
import { Vault } from '@lumivane/core/library';
import { App, registerStartStep, useAppStore } from '@lumivane/ui/frame/app';
import { installAppearance, setAppearance } from '@lumivane/ui/kit/appearance';
import { layoutMap } from '@lumivane/ui/library/map';
import { createRoot } from 'react-dom/client';
import { webPlatform } from '../../../src/renderer/platform/web.ts';
import { type Leaf, libraryOf, manyCards } from './library.ts';

/** How long the disk takes for each file, and whether it refuses to write. */
const disk = { delay: 0, full: false };

function treeOf(count: number): MapNode {
  const all: MapNode[] = [{ node: '0', card: '', children: [] }];
  for (let at = 1; at < count; at++) {
    const node: MapNode = { node: `${at}`, card: '', children: [] };
    all[Math.floor((at - 1) / 5)]?.children.push(node);
    all.push(node);
  }
  return all[0] as MapNode;
}

const page = {
  app: useAppStore,
  disk,
  setAppearance,
  /** Opens a library that holds one set with one map of these cards. */
  async open(cards: Leaf[] | number, floats?: (Leaf & { x: number; y: number })[]): Promise<void> {
    const fs = await libraryOf(typeof cards === 'number' ? manyCards(cards) : cards, floats);
    const writeText = fs.writeText.bind(fs);
    fs.writeText = async (...given) => {
      if (disk.delay > 0) await new Promise((go) => setTimeout(go, disk.delay));
      if (disk.full) throw new Error('ENOSPC: disk full');
      return writeText(...given);
    };
    await page.start(fs);
  },
  /** Opens the library as after a restart: of its cards, nothing is known but their files. */
  async start(fs = (useAppStore.getState().vault as Vault).fs): Promise<void> {
    await useAppStore.getState().init({ ...webPlatform(), fs });
    const [set] = useAppStore.getState().vault?.sets.keys() ?? [];
    useAppStore.getState().openSet(set as string);
    useAppStore.getState().patch({ view: 'map' });
  },
  /** The map as text: `a(b c)` for a card with two below it, a dash after folded ones, free trees after a bar. */
  tree(library = useAppStore.getState().vault as Vault): string {
    const map = library.map(useAppStore.getState().map as string) as MindMap;
    const write = ({ card, collapsed, children }: MapNode): string => {
      const { title = '', excerpt } = library.card(card) as Card;
      const below = children.length > 0 ? `(${children.map(write).join(' ')})` : '';
      return `${title || (excerpt ?? '')}${collapsed && below ? '-' : ''}${below}`;
    };
    return [map.root, ...(map.floats ?? [])].map(write).join(' | ');
  },
  /** The same as it lies on the disk. */
  async written(): Promise<string> {
    const library = new Vault((useAppStore.getState().vault as Vault).fs);
    await library.load();
    return page.tree(library);
  },
  /** Brings a card of the last levels into view. */
  showDeep(): void {
    const { vault, map, patch } = useAppStore.getState();
    let node = vault?.map(map as string)?.root;
    while (node && node.children.length > 0) node = node.children[node.children.length >> 1];
    patch({ reveal: { node: node?.node as string, nonce: 1 } });
  },
  /** The time in which maps of so many cards are laid out, one after the other. */
  timeLayout(...counts: number[]): number {
    const trees = counts.map(treeOf);
    const start = performance.now();
    for (const tree of trees) layoutMap(tree, ({ node }) => ({ w: 300, h: 42 + ((Number(node) * 37) % 200) }));
    return performance.now() - start;
  },
};

declare global {
  interface Window {
    maps: typeof page;
  }
}
// Not before, since what the window opens by itself would take the place of a test's library.
registerStartStep('ready', () => {
  window.maps = page;
  return undefined;
});

installAppearance();
createRoot(document.getElementById('root') as HTMLElement).render(<App platform={webPlatform()} />);
