/*
 * Runs `clipBlocks` on real files in temporary folders, to pin down which paths it reads, how it
 * names the clips and how it adds up their seconds. Paths it refuses are left out of the result
 * without an error.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { folderWith } from '../../../../tests/harness/folder.ts';
import { soundFile } from '../../../../tests/harness/sound-file.ts';
import { clipBlocks } from './clips.ts';

it('reads the two clips of a check, and no file that lies or leads elsewhere', async () => {
  const dir = folderWith();
  const outside = folderWith();
  for (const path of [join(dir, 'mid.wav'), join(dir, 'side.wav'), join(outside, 'secret.wav')])
    writeFileSync(
      path,
      soundFile(2, (second) => Math.sin(second * 2764)),
    );
  symlinkSync(join(outside, 'secret.wav'), join(dir, 'link.wav'));
  const named = async (...paths: string[]) =>
    (
      await clipBlocks(
        dir,
        paths.map((path) => ({ path, kind: path.split('.')[0]! })),
      )
    ).names;

  // Without a kind the file's name serves, and two clips of 2 seconds make 4.
  const { blocks, names, seconds } = await clipBlocks(dir, [{ path: 'mid.wav', kind: 'mid' }, { path: 'side.wav' }]);
  expect([names, Math.round(seconds)]).toEqual([['mid', 'side.wav'], 4]);
  expect(blocks[0]).toMatchObject({ type: 'image', mimeType: 'audio/wav' });
  // The refused path still uses up the second of two places, so `side.wav` is never reached.
  expect(await named('mid.wav', '../secret.wav', 'side.wav')).toEqual(['mid']);
  // The link lies in the folder, but its real path decides.
  expect(await named('link.wav', join(outside, 'secret.wav'))).toEqual([]);
  expect(await named('gone.wav', '.')).toEqual([]);
});
