/*
 * Renders the notebook editor over an in-memory library and checks that the button for running all
 * cells appears only where code can be run. Both cases get the same kernel stub, so `viaRemote`
 * alone makes the difference.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import NotebookEditor from './NotebookEditor.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it.each([
  ['a window', {}, true],
  ['a phone, for which the computer runs nothing,', { viaRemote: {} }, false],
])('lets %s run cells: %o', async (_, place, runs) => {
  const vault = new Vault(new MemoryFS());
  const { id } = await vault.createSet('Set');
  // Names no language, so `languageOf` falls back to Python; the empty list is read as one empty
  // code cell.
  const text = JSON.stringify({ cells: [], metadata: { kernelspec: { name: 'python3' } }, nbformat: 4 });
  await vault.addSource(id, 'a.ipynb', (file) => vault.fs.writeText(file, text));
  const kernel = { on: () => () => {} };
  useAppStore.setState({ vault, platform: { ...place, kernel } as unknown as Platform });

  const container = document.body.appendChild(document.createElement('div'));
  const root = createRoot(container);
  onTestFinished(() => act(() => root.unmount()));
  const source = vault.sets.get(id)!.sources[0]!;
  await act(async () => root.render(<NotebookEditor vault={vault} source={source} onDone={() => {}} />));
  // The file is read asynchronously, so the cells may not be there right after the first render.
  await expect.poll(() => container.querySelector('.nb-cells')).not.toBeNull();
  expect(container.querySelector('[aria-label=全部运行]') !== null).toBe(runs);
});
