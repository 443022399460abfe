/*
 * Runs the app store on a library in memory and checks that two presses in a row store one card,
 * in the set last visited.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, onTestFinished } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { lastScreen } from '../../frame/app/opening/last-screen.ts';
import { saveImageToLibrary } from './image-actions.tsx';

it('saves a picture of a chat in the set of the last visit, also on a phone that has yet to read its library', async () => {
  const before = useAppStore.getState();
  // The store is shared by the whole module, so its former state is put back, replaced and not
  // merged.
  onTestFinished(() => useAppStore.setState(before, true));
  const fs = new MemoryFS();
  for (const name of ['First', 'Last']) await new Vault(fs).createSet(name);
  lastScreen.set({ screen: 'set', set: 'Last', source: null, map: null, view: 'map' });
  const viaRemote = { phoneNav: {} };
  await useAppStore.getState().init({ shell: 'mobile', fs, currentVault: async () => '/Library', viaRemote } as never);
  const image = new Image();
  image.src = 'data:image/png;base64,AAAA';
  // A phone may read for long, and who sees nothing happen presses again.
  const presses = [saveImageToLibrary(image), saveImageToLibrary(image)];
  // Checked before the presses are awaited, while both are still pending.
  expect(useAppStore.getState().toast?.text).toBe('正在打开书库…');
  expect(await Promise.all(presses)).toEqual([true, true]);
  const pictures = useAppStore
    .getState()
    .vault?.allCards()
    .filter((card) => card.image);
  // A single entry shows that the second press joined the first one's save.
  expect(pictures?.map(({ set }) => set)).toEqual(['Last']);
});
