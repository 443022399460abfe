import type { Ipc } from '@lumivane/core/capabilities';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { expect, it, vi } from 'vitest';
import { FakeChannel } from '../../bridge/fake-channel.ts';
import { askForOutline, makeApi } from '../../bridge/index.ts';
import { desktopPlatform } from './desktop.ts';

const SETS = 70;

/** A window of which the scripts still load, on a library in memory. */
function startWindow() {
  const files = new MemoryFS();
  for (let at = 0; at < SETS; at++) {
    files.files.set(`Set ${at}/.set.json`, JSON.stringify({ name: `Name ${at}` }));
    if (at % 2) files.files.set(`Set ${at}/sources/Deep/Deeper/${at}.md`, '');
  }
  const encoder = new TextEncoder();
  const answers: Record<string, (given: never) => unknown> = {
    'vault:current': () => '/Library',
    'fs:readText': (path: string) => files.readText(path),
    'fs:listMany': (paths: string[]) => Promise.all(paths.map((path) => files.list(path))),
    async 'fs:readPacked'(paths: string[]) {
      const texts = await Promise.all(paths.map(async (path) => encoder.encode((await files.readText(path)) ?? '')));
      return { sizes: texts.map(({ length }) => length), bytes: Buffer.concat(texts) };
    },
  };
  const events = new FakeChannel();
  const requests: string[] = [];
  const channel: Ipc = {
    on: (...args) => events.on(...args),
    off: (...args) => events.off(...args),
    async invoke(name, given) {
      requests.push(name);
      return answers[name]?.(given as never);
    },
  };
  const loaded = Promise.withResolvers<void>();
  const ipc = askForOutline(channel, loaded.promise);
  const settled = () =>
    vi.waitUntil(async () => {
      const { length } = requests;
      await new Promise((resolve) => setTimeout(resolve, 5));
      return requests.length === length;
    });
  /** What the scripts do first; `asked` is what they had to ask for. */
  async function runScripts() {
    requests.length = 0;
    const { fs, currentVault } = desktopPlatform(makeApi(ipc, 'linux'));
    await currentVault();
    const vault = new Vault(fs);
    let asked: string[] = [];
    await vault.load(async () => {
      asked = requests.filter((name) => /^(fs|vault):/.test(name));
    });
    return { asked, sets: vault.sets };
  }
  return { files, events, loaded, settled, runScripts };
}

it('has a library’s outline at hand once the scripts of its window run', async () => {
  const { settled, runScripts } = startWindow();
  await settled();
  const { asked, sets } = await runScripts();
  expect(asked).toEqual([]);
  expect(sets.size).toBe(SETS);
  expect(sets.get('Set 69')).toMatchObject({ meta: { name: 'Name 69' }, sources: [{ name: '69.md' }] });
});

it.each(['news', 'load'])('reads it anew after %s', async (reason) => {
  const { files, events, loaded, settled, runScripts } = startWindow();
  await settled();
  files.files.set('Set 0/.set.json', JSON.stringify({ name: 'Changed' }));
  if (reason === 'news') events.deliver('vault:changed', ['Set 0/.set.json']);
  else loaded.resolve();
  await settled();
  const { sets } = await runScripts();
  expect(sets.get('Set 0')!.meta.name).toBe('Changed');
});
