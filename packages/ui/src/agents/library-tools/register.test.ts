/*
 * Checks through the page-tool registry that a library call reads a vault that nobody has read yet
 * before the tool answers.
 */
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, onTestFinished } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import { runPageTool } from '../page-tools/index.ts';
import './register.ts';

it('tells nothing of a phone’s library before it has been read', async () => {
  const before = useAppStore.getState();
  onTestFinished(() => useAppStore.setState(before, true));
  const fs = new MemoryFS();
  // Only the MemoryFS is shared, so the second Vault must read the set from it.
  await new Vault(fs).createSet('Birds');
  useAppStore.setState({ vault: new Vault(fs) });
  expect(await runPageTool('', 'app_state', {})).toMatchObject({ ok: true, text: expect.stringContaining('Birds') });
});
