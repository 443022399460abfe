import type { QuickFile } from '@lumivane/core/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openLibrary, useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { QUICK_SET, QuickFileFS } from './quick-file-fs.ts';
import { quickPlatform } from './quick-platform.ts';

it('makes an edit in what others have written since it read the file', async () => {
  let disk = 'a';
  vi.stubGlobal('fetch', async () => new Response(disk));
  onTestFinished(() => void vi.unstubAllGlobals());
  const url = 'kq-quick://f/1/file/x';
  const file: QuickFile = { name: 'x.inkbook', kind: 'inkbook', editable: true, size: 1, url, fromAgent: false };
  const bytes = async (bytes: Uint8Array, former?: string) => {
    if (former !== undefined && former !== disk) return false;
    disk = new TextDecoder().decode(bytes);
    return true;
  };
  const fs = new QuickFileFS(`${QUICK_SET}/sources/x.inkbook`, file, { bytes, text: async () => {} });
  useAppStore.setState({ platform: quickPlatform({} as Platform, fs, file, undefined) });
  await openLibrary('x');
  let reads = 0;
  await useAppStore.getState().vault!.mergeIntoSource(QUICK_SET, 'sources/x.inkbook', async (text) => {
    if (reads++ === 0) disk += ' theirs';
    return `${text} mine`;
  });
  expect(disk).toBe('a theirs mine');
});
