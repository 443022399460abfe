/*
 * Checks how `findHome` tells a copied data folder from a renamed or restored one, by changing its
 * path, the folder itself and the computer's id in turn. The steps build on each other, as the
 * record travels with the folder.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findHome, pathNow } from './index.ts';

it('takes a data folder for a copy in another place or on another computer, but not one that was renamed or put back', async () => {
  const root = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const [data, renamed, kept] = ['data', 'renamed', 'kept'].map((name) => join(root, name)) as [string, string, string];
  vi.stubEnv('KQ_BOT_HWID', 'desk');
  mkdirSync(data);
  const { id } = await findHome(data);
  renameSync(data, renamed);
  expect(await findHome(renamed)).toMatchObject({ id, path: renamed });

  // Back at the same path on the same computer, it counts as put back.
  cpSync(renamed, kept, { recursive: true });
  rmSync(renamed, { recursive: true });
  cpSync(kept, renamed, { recursive: true });
  expect((await findHome(renamed)).isNew).toBeUndefined();

  // Its record still names the path of `renamed`, so it gets a new id, once.
  const copy = await findHome(kept);
  expect([copy.isNew, copy.id === id, (await findHome(kept)).id === copy.id]).toEqual([true, false, true]);
  expect(pathNow(copy, join(renamed, 'Library'))).toBe(join(kept, 'Library'));
  expect(pathNow(copy, root)).toBe(root);

  // Now the path will match and the computer differs.
  vi.stubEnv('KQ_BOT_HWID', 'laptop');
  rmSync(renamed, { recursive: true });
  cpSync(kept, renamed, { recursive: true });
  rmSync(kept, { recursive: true });
  cpSync(renamed, kept, { recursive: true });
  expect((await findHome(kept)).id).not.toBe(copy.id);
});
