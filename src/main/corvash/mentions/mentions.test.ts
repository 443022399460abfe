/*
 * Checks through `prepPrompt`, with real links, that a mention is escaped when its file lies
 * outside the project or is secret.
 */
import { symlinkSync } from 'node:fs';
import { expect, it } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { prepPrompt } from './index.ts';

it('lets a shell attach only what its agent may read unasked', () => {
  const box = createSandbox();
  box.write({ 'p/说明 1.md': '', 'p/.env': '', 'p/src/a.ts': '', 'diary.md': '', 'more/b.md': '' });
  symlinkSync('../diary.md', box.path('p/linked.md'));
  symlinkSync('../more', box.path('p/folder'));
  const said = (text: string) => prepPrompt(text, { shell: 'claude', root: box.path('p'), atFiles: 'native' });
  const harmless = 'Compare @"说明 1.md" and @src/a.ts#L1-2, then write to me@home or @nobody';
  expect(said(harmless)).toBe(harmless);
  for (const path of [
    'linked.md',
    'folder',
    'folder/b.md',
    '.env',
    '../diary.md',
    '"linked.md"',
    `${box.path('p/.env')}:3`,
  ])
    expect(said(`See @${path}, please`)).toBe(`See \\@${path}, please`);
});
