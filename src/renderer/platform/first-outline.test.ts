/*
 * Checks that a window can load its library from an outline fetched ahead, without asking for
 * anything more, and that the outline is dropped once it may be out of date. startWindow puts a
 * library in memory behind a channel that notes the name of each request, and wraps that channel
 * with withFirstOutline. runScripts then loads a Vault through the platform and tells what it had
 * to ask for.
 */
import type { Ipc } from '@lumivane/core/capabilities';
import { MemoryFS, readOutline, Vault } from '@lumivane/core/library';
import { expect, it } from 'vitest';
import { FakeChannel } from '../../bridge/fake-channel.ts';
import { makeApi, withFirstOutline } from '../../bridge/index.ts';
import { desktopPlatform } from './desktop.ts';

/**
 * More than the 64 folders or texts that the platform puts into one request.
 */
const SETS = 70;

/** A window of which the scripts still load, on a library in memory. */
async function startWindow() {
  const files = new MemoryFS();
  for (let at = 0; at < SETS; at++) {
    files.files.set(`Set ${at}/.set.json`, JSON.stringify({ name: `Name ${at}` }));
    // Sets with an odd number get a source two folders down, so 'Set 69' shows that the outline
    // reaches below the top level.
    if (at % 2) files.files.set(`Set ${at}/sources/Deep/Deeper/${at}.md`, '');
  }
  const readPacked = async (paths: string[]) => {
    const texts = await Promise.all(paths.map((path) => files.readText(path)));
    // A missing text has the size null and adds no bytes, while an empty one has the size 0: '{}',
    // null and '' give the sizes [2, null, 0] and two bytes.
    const contents = texts.map((text) => (text === null ? null : Buffer.from(text)));
    const sizes = contents.map((content) => content?.length ?? null);
    return { sizes, bytes: Buffer.concat(contents.filter((content) => content !== null)) };
  };
  const answers: Record<string, (given: never) => unknown> = {
    'vault:current': () => '/Library',
    'vault:outline': async () => ({
      root: '/Library',
      ...(await readOutline((folder) => files.list(folder), readPacked)),
    }),
    'fs:readText': (path: string) => files.readText(path),
    'fs:listMany': (paths: string[]) => Promise.all(paths.map((path) => files.list(path))),
    'fs:readPacked': readPacked,
  };
  const events = new FakeChannel();
  let requests: string[] = [];
  const channel: Ipc = {
    on: (...args) => events.on(...args),
    off: (...args) => events.off(...args),
    async invoke(name, given) {
      requests.push(name);
      return answers[name]?.(given as never);
    },
  };
  const { fs, currentVault } = desktopPlatform(makeApi(withFirstOutline(channel), 'linux'));
  await new Promise((resolve) => setTimeout(resolve, 50));
  /** What the scripts do first; `asked` is what they had to ask for. */
  async function runScripts() {
    // Forgets what was asked for while the window started, so that `asked` counts from here.
    requests = [];
    expect(await currentVault()).toBe('/Library');
    const library = await fs.readText('.library.json');
    const vault = new Vault(fs);
    let asked: string[] = [];
    await vault.load(async () => {
      // A copy, since later requests are still added to the same array.
      asked = [...requests];
    });
    return { asked, library, sets: vault.sets };
  }
  return { files, events, fs, runScripts };
}

it('has a library’s outline at hand once the scripts of its window run', async () => {
  const { files, runScripts } = await startWindow();
  const { asked, sets, library } = await runScripts();
  expect([asked, library]).toEqual([[], null]);
  expect(sets.size).toBe(SETS);
  expect(sets.get('Set 69')).toMatchObject({ meta: { name: 'Name 69' }, sources: [{ name: '69.md' }] });
  files.files.set('Set 0/.set.json', JSON.stringify({ name: 'Changed' }));
  expect((await runScripts()).sets.get('Set 0')!.meta.name).toBe('Changed');
});

it.each(['news', 'writing'])('reads it anew after %s', async (reason) => {
  const { files, events, fs, runScripts } = await startWindow();
  files.files.set('Set 0/.set.json', JSON.stringify({ name: 'Changed' }));
  // No answer is defined for writing, so '{}' never reaches the files. The write matters only as a
  // reason to drop the outline, which still has 'Name 0'.
  if (reason === 'news') events.deliver('vault:changed', ['Set 0/.set.json']);
  else await fs.writeText('Set 0/.set.json', '{}');
  expect((await runScripts()).sets.get('Set 0')!.meta.name).toBe('Changed');
});
