/*
 * Checks which paths may be read or shown, which dialogs exist for a kind of file, and what is
 * read of a reference folder. The tests about reading use real files, links and permissions in a
 * temporary folder; the others work on bare strings.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import {
  exportRevealable,
  loopPreviewPath,
  needsReplaceAsk,
  pickOptions,
  readReferenceDir,
  savedPath,
  saveOptions,
} from './index.ts';

function temporary(): string {
  const folder = mkdtempSync(join(tmpdir(), 'music-delivery-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

it('reads the loop previews of its own folder, and of no other', async () => {
  const folder = temporary();
  const previews = join(folder, 'tessik-loop-previews');
  const good = join(previews, 'a.wav');
  expect(await loopPreviewPath(good, folder)).toBeNull();
  mkdirSync(join(previews, 'below'), { recursive: true, mode: 0o700 });
  for (const path of [good, join(previews, 'below/a.wav'), join(folder, 'a.wav')]) writeFileSync(path, '');
  symlinkSync(join(folder, 'a.wav'), join(previews, 'link.wav'));
  expect(await loopPreviewPath(good, folder)).toBe(good);
  // Refused are a file one folder deeper, a link, a way out through "..", a missing file and a
  // value that is no string. The paths are put together as text because join would resolve the
  // "..".
  for (const path of [
    `${previews}/below/a.wav`,
    `${previews}/link.wav`,
    `${previews}/../a.wav`,
    `${previews}/b.wav`,
    7,
  ]) {
    expect(await loopPreviewPath(path, folder), String(path)).toBeNull();
  }
  // Others may now write to the folder: 0o777 & 0o022 isn't 0, so even the good file is refused.
  chmodSync(previews, 0o777);
  expect(await loopPreviewPath(good, folder)).toBeNull();
  rmSync(previews, { recursive: true });
  // The folder's name is now a link. It is judged by lstat, which doesn't follow links and so sees
  // no directory.
  symlinkSync(folder, previews);
  expect(await loopPreviewPath(join(folder, 'a.wav'), folder)).toBeNull();
});

// The project folder itself is no export, "夜曲 2" merely begins with the same name, and the path
// with ".." resolves to /l/.music/a.wav, outside the project.
it.each([
  ['/l/.music/夜曲/exports/master/a.wav', true],
  ['/l/.music/夜曲', false],
  ['/l/.music/夜曲 2/a.wav', false],
  ['/l/.music/夜曲/../a.wav', false],
  ['a.wav', false],
])('shows the export %s: %s', (path, shown) => {
  expect(exportRevealable(path, ['/l/.music/夜曲'])).toBe(shown ? path : null);
});

it('has a dialog for every kind of file that the engine reads', () => {
  expect(pickOptions('subtitle')).toEqual({
    multiple: true,
    filters: [{ name: 'Subtitles', extensions: ['srt', 'vtt', 'lrc'] }],
  });
  expect(pickOptions('folder')).toEqual({ folders: true });
  // Every object inherits "constructor", so a plain lookup would find something; only the table's
  // own keys count.
  for (const kind of ['exe', 'constructor', undefined]) expect(pickOptions(kind)).toBeNull();
});

// Only the last part of the path counts, whichever slash is used: "a:b?.mp3" loses its ending, and
// ":" and "?" become "_". With no name, "analysis" steps in.
it.each([
  ['/a/b/夜曲.wav', '夜曲.mid'],
  ['C:\\x\\a:b?.mp3', 'a_b_.mid'],
  [undefined, 'analysis.mid'],
])('suggests for %s the name %s', (name, suggested) => {
  expect(saveOptions('midi', name)?.defaultPath).toBe(suggested);
  expect(saveOptions('exe', name)).toBeNull();
});

// A foreign ending is kept and .mid added after it. The question is due only if that changed the
// path and the new path exists.
it.each([
  ['midi', '/x/a.MIDI', '/x/a.MIDI', false],
  ['midi', '/x/a', '/x/a.mid', true],
  ['midi', '/x/a.wav', '/x/a.wav.mid', true],
  ['midi', 'a.mid', null, false],
  ['wav', '/x/a.mid', null, false],
])('saves %s at %s as %s', (kind, chosen, path, asks) => {
  expect(savedPath(kind, chosen)).toBe(path);
  expect(needsReplaceAsk(chosen, path, () => true)).toBe(asks);
  expect(needsReplaceAsk(chosen, path, () => false)).toBe(false);
});

it('reads the analysis of a reference without telling where it lies', async () => {
  const folder = temporary();
  const put = (name: string, text: string) => writeFileSync(join(folder, name), text);
  expect(await readReferenceDir(folder)).toEqual({ error: 'no_analysis' });
  put('analysis.json', '{"bpm":120}');
  const name = folder.split('/').at(-1);
  // The slash at the end leaves an empty last part, which must not become the name.
  expect(await readReferenceDir(`${folder}/`)).toEqual({ name, analysis: { bpm: 120 } });
  put('style_brief.json', '[]');
  expect(await readReferenceDir(folder)).toEqual({ name, analysis: { bpm: 120 }, styleBrief: [] });
  put('measure.json', '{');
  expect(await readReferenceDir(folder)).toEqual({ error: 'bad_json' });
  // One byte over the limit. The size is checked before parsing and analysis.json comes first, so
  // the broken measure.json isn't reached.
  truncateSync(join(folder, 'analysis.json'), 8 * 2 ** 20 + 1);
  expect(await readReferenceDir(folder)).toEqual({ error: 'too_large' });
});
