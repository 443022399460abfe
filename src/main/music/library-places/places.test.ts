/*
 * Checks which addresses, files and folders the library lets through, and how it finds its folders
 * with and without an engine. File checks run on a real temporary folder, since links and sizes
 * matter there; the rest works on plain strings, a fake query and a fake clock.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createLibraryDirs, httpsOnly, locationTarget, previewPath, revealable } from './index.ts';

// The last address has 20 characters before its 2000 letters, 2020 in all, and so passes the limit
// of 2000.
it.each([
  ['https://example.org/pack?a=1', 'https://example.org/pack?a=1'],
  ['http://example.org', null],
  ['file:///etc/passwd', null],
  ['javascript:alert(1)', null],
  ['smb://host/share', null],
  ['https://', null],
  ['', null],
  [7, null],
  [`https://example.org/${'a'.repeat(2000)}`, null],
])('opens %j as %j', (address, opened) => expect(httpsOnly(address)).toBe(opened));

it('reads previews of the library and nothing else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'music-library-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [root, other] = [join(folder, 'root'), join(folder, 'other')];
  const put = (path: string) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, '');
    return path;
  };
  const previews = join(root, 'previews');
  const good = put(join(previews, 'pack', 'a.WAV'));
  const large = put(join(previews, 'large.wav'));
  // Grows the empty file to 21 MiB, just over the 20 MiB allowed, without writing any content.
  truncateSync(large, 21 * 2 ** 20);
  mkdirSync(join(previews, 'folder.wav'));
  // Both links have a good name in a good folder and fail only once resolved: the first leads out
  // of `previews`, the second to a file that isn't a wav.
  symlinkSync(put(join(folder, 'secret.wav')), join(previews, 'link.wav'));
  symlinkSync(put(join(previews, 'secret.txt')), join(previews, 'text.wav'));
  // `other` was never created. A root that can't be resolved is skipped and doesn't spoil the
  // search in the next one.
  expect(await previewPath(good, [other, root])).toBe(good);
  expect(await previewPath(good, [other])).toBeNull();
  // Each of these fails for its own reason, among them size, being a folder, a missing file, a
  // place outside `previews`, a relative path and a value that isn't text.
  const strange = [
    ...['large.wav', 'folder.wav', 'link.wav', 'text.wav', 'secret.txt', 'missing.wav'].map((name) =>
      join(previews, name),
    ),
    put(join(root, 'b.wav')),
    `${previews}/../b.wav`,
    'a.wav',
    7,
  ];
  for (const path of strange) expect(await previewPath(path, [root]), String(path)).toBeNull();
});

// '/a/bc/d' shares its first letters with '/a/b' but isn't below it, and '/a/b/../c' becomes
// '/a/c' before it is compared.
it.each([
  ['/a/b/c.wav', '/a/b/c.wav'],
  ['/a/b', '/a/b'],
  ['/a/bc/d', null],
  ['/a/b/../c', null],
  ['b/c', null],
])('shows %s of /a/b as %s', (path, shown) => {
  // The relative folder must be skipped: resolved against the working directory it could match by
  // chance.
  expect(revealable(path, ['relative', '/a/b'])).toBe(shown);
  expect(revealable(path, [])).toBeNull();
});

const cloud = '/Users/u/Library/Mobile Documents/com~apple~CloudDocs';
// Names are compared without regard to case, so '/Users/U/' is the home folder. '/Music' lies in
// no library itself, but the folder to be made in it, '/Music/Lumivane Instruments', does. 'C:\'
// is matched as picked, since `resolve` on other systems takes it for a relative name.
it.each([
  ['/Volumes/Disk', { path: '/Volumes/Disk/Lumivane Instruments' }],
  ['/Volumes/Disk/lumivane instruments', { path: '/Volumes/Disk/lumivane instruments' }],
  ['/', { refused: 'root' }],
  ['C:\\', { refused: 'root' }],
  ['/Users/U/', { refused: 'home' }],
  [cloud, { refused: 'icloud' }],
  [`${cloud}/library/SETS`, { refused: 'vault' }],
  ['/Music', { refused: 'vault' }],
])('puts instruments for %s into %j', (picked, place) => {
  expect(locationTarget(picked, '/Users/u', [`${cloud}/Library`, '/music/Lumivane Instruments'])).toEqual(place);
});

it('asks the engine for the folders once in five seconds, and does without it', async () => {
  let time = 0;
  const answers: Record<string, unknown> = {
    'library.locations': { ok: true, result: { locations: [{ id: 'd', path: '/disk' }, { id: 'gone' }] } },
    'library.list': { ok: true, result: { items: [{ path: '/own', userSupplied: true }, { path: '/pack' }] } },
  };
  const query = vi.fn(async (method: string) => answers[method]);
  const libraryDirs = createLibraryDirs({ root: () => '/library', query, now: () => time });
  // The location without a path and the pack that isn't the user's own are both left out.
  for (const _ of [1, 2]) expect(await libraryDirs()).toEqual({ roots: ['/library', '/disk'], mounts: ['/own'] });
  // One lookup sends two queries, so two in all means that the second call was answered from
  // memory.
  expect(query).toHaveBeenCalledTimes(2);
  // An answer is kept while it is less than 5000 ms old; at exactly 5000 the engine is asked
  // again.
  time = 5000;
  answers['library.list'] = { ok: false, error: {} };
  // The rejection hits the first query, for the locations, while the list answers with `ok:
  // false`. Both kinds of failure count as empty, which leaves only the root.
  query.mockRejectedValueOnce(new Error('No engine'));
  expect(await libraryDirs()).toEqual({ roots: ['/library'], mounts: [] });
});
