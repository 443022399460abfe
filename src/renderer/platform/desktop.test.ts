/*
 * Checks the platform object that desktopPlatform builds from a bridge API, with a FakeChannel
 * that records requests and gives the replies a test sets. Whether the global kqRemote exists
 * while the platform is built decides between the phone's members and a window's. That global and
 * the first-launch flag outlive a single test, so they are set before building and put back
 * afterwards.
 */
import type { Features } from '@lumivane/core/capabilities';
import { setFirstLaunch } from '@lumivane/core/i18n';
import { afterEach, expect, it, vi } from 'vitest';
import { FakeChannel } from '../../bridge/fake-channel.ts';
import { makeApi } from '../../bridge/index.ts';
import { desktopPlatform } from './desktop.ts';
import { desktopMusic } from './desktop-music.ts';

const page = globalThis as { kqRemote?: unknown };
afterEach(() => {
  delete page.kqRemote;
  setFirstLaunch(false);
});

function platformOf(os: string, features: Features = {}) {
  if (features.remote) page.kqRemote = { device: 'd1' };
  const channel = new FakeChannel();
  return { channel, platform: desktopPlatform(makeApi(channel, os, features)) };
}

it('gives a phone nothing that acts on the computer itself', () => {
  const inWindow = Object.keys(platformOf('win32').platform);
  const { platform, channel } = platformOf('win32', { remote: true });
  // `deviceHome` is listed although phones and windows share that member: desktopPlatform deletes
  // what is undefined, so `in` also notices what the API itself withholds from a phone.
  expect(inWindow.filter((name) => !(name in platform)).sort()).toEqual([
    ...[
      'botLinks',
      'deletePack',
      'desktop',
      'deviceHome',
      'downloads',
      'extAgents',
      'features',
      'grab',
      'guestKeys',
      'guests',
      'linkTargets',
      'mediaUrl',
      'music',
      'newWindow',
      'onConnection',
      'pageScript',
      'pathOf',
      'picturesBeside',
    ],
    ...['quickMd', 'remoteHost', 'reveal', 'savePack', 'setLang', 'terminal', 'uihost', 'updater', 'winCommand'],
    ...['winControls', 'winCtl', 'windowButtonsY'],
  ]);
  expect([platform.shell, platform.os, platform.viaRemote?.device]).toEqual(['mobile', 'win', 'd1']);
  const local = Object.keys(platform.local ?? {});
  const computerSide = ['delete', 'chooseDir', 'resetDir', 'installEngine', 'cancelInstall', 'reveal'];
  expect(local).toEqual(expect.arrayContaining(['status', 'download']));
  expect(local.filter((name) => computerSide.includes(name))).toEqual([]);
  // Even with the first launch over, a phone does not report its language on being built.
  expect(channel.requests).toEqual([]);
});

it.each([
  ['darwin', 'mac', false, true],
  ['win32', 'win', true, false],
  ['linux', 'linux', false, false],
])('knows the system %s as %s', (os, name, buttons, keepAlive) => {
  const { platform } = platformOf(os);
  // Off win32, winControls is first undefined and then deleted, hence the test by `in`.
  expect([platform.os, 'winControls' in platform, 'keepAlive' in platform]).toEqual([name, buttons, keepAlive]);
});

it('reports the language from the second launch on', () => {
  setFirstLaunch(true);
  expect(platformOf('linux').channel.requests).toEqual([]);
  setFirstLaunch(false);
  expect(platformOf('linux').channel.requests).toEqual([['i18n:set', 'zh']]);
});

it('lists the folders of one moment in one request', async () => {
  const { platform, channel } = platformOf('linux');
  const [first, second] = [[{ name: 'a.md', dir: false }], [{ name: 'b', dir: true }]];
  // Building the platform has already sent i18n:set, which would otherwise head the list.
  channel.requests = [];
  channel.replies = { 'fs:listMany': [first, second] };
  const { fs } = platform;
  // Both calls are made before the microtask that sends them runs, so the paths gather as ['a',
  // 'b'] and the answers are found at 0 and 1. The later call for 'c' finds that batch closed and
  // takes place 0 of a new one.
  expect(await Promise.all([fs.list('a'), fs.list('b')])).toEqual([first, second]);
  expect(await fs.list('c')).toEqual(first);
  expect(channel.requests).toEqual([
    ['fs:listMany', ['a', 'b']],
    ['fs:listMany', ['c']],
  ]);
});

it('lets the computer read a large file of a phone’s handwriting only when somebody else has written there', async () => {
  const pushInk = vi.fn(async () => true);
  page.kqRemote = { device: 'd1', pushInk };
  const channel = new FakeChannel();
  const { fs } = desktopPlatform(makeApi(channel, 'linux', { remote: true }));
  // Longer than the 200,000 characters from which a change of the text is tried before pushInk.
  const strokes = 'x'.repeat(300_000);
  channel.replies = { 'fs:spliceText': true };
  expect(await fs.writeText('a.inkcanvas', `${strokes}y`, strokes)).toBe(true);
  expect(pushInk).not.toHaveBeenCalled();
  // A refused change falls through to pushInk, whose true is the result, so the whole text is not
  // written as well.
  channel.replies = { 'fs:spliceText': false };
  expect(await fs.writeText('a.inkcanvas', `${strokes}y`, strokes)).toBe(true);
  expect(pushInk).toHaveBeenCalledExactlyOnceWith('a.inkcanvas', `${strokes}y`, strokes);
});

it('keeps the slashes of media addresses and lets the exporter be replaced', async () => {
  const { platform } = platformOf('linux');
  // Encoding the path in one piece would turn its slash into %2F.
  expect(await platform.mediaUrl?.('s1', 'assets/a b.png')).toBe('kq-media://vault/s1/assets/a%20b.png');
  const save = async () => null;
  Object.assign(platform.exporter ?? {}, { save });
  expect(platform.exporter?.save).toBe(save);
});

it('keeps one address alive for each kind of music preview', async () => {
  const channel = new FakeChannel();
  channel.replies = { 'music:lib-preview': new Uint8Array([1]), 'music:loop-preview': new Uint8Array([2]) };
  const music = desktopMusic(makeApi(channel, 'darwin').music, () => () => {});
  let made = 0;
  const revoked: string[] = [];
  vi.stubGlobal('URL', {
    createObjectURL: () => `blob:${++made}`,
    revokeObjectURL: (url: string) => revoked.push(url),
  });
  await music.library.previewUrl('a.wav');
  await music.deliver?.loopPreviewUrl('b.wav');
  // The third address takes the place of blob:1, the earlier library preview; blob:2 belongs to
  // the loops and stays valid.
  expect(await music.library.previewUrl('c.wav')).toBe('blob:3');
  vi.unstubAllGlobals();
  expect(revoked).toEqual(['blob:1']);
});
