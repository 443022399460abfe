import sharp from 'sharp';
import { afterEach, expect, it, vi } from 'vitest';
import { createShellIcons, type IconDeps } from './icons.ts';
import { opaqueSquare, tileOf } from './tile.ts';

afterEach(() => void vi.useRealTimers());

function machine(times: Record<string, number>, changes: Partial<IconDeps> = {}) {
  const deps = {
    ...{ platform: 'darwin', home: '/j', env: { LOCALAPPDATA: 'C:\\L' }, now: () => Date.now() },
    exists: vi.fn((path: string) => path in times),
    mtime: (path: string) => times[path] ?? null,
    mdfind: vi.fn(async () => [...Object.keys(times), '/gone.app']),
    render: vi.fn(async (url: string) => ({ url, light: false })),
    ...changes,
  };
  return { ...deps, ...createShellIcons(deps) };
}

it('touches nothing for what is no shell, nor on Linux', async () => {
  const [mac, linux] = [machine({}), machine({}, { platform: 'linux' })];
  for (const id of ['/Applications/Claude.app', 'Claude', '__proto__', 'toString', ['claude'], null]) {
    expect(await mac.get(id)).toBeNull();
  }
  expect(await linux.get('claude')).toBeNull();
  for (const { exists } of [mac, linux]) expect(exists).not.toHaveBeenCalled();
});

it.each([
  ['darwin', 'codex', ['/Applications/ChatGPT.app', '/j/Applications/Codex.app']],
  ['darwin', 'antigravity', ['/a.txt', '/j/.Trash/A.app', '/Volumes/A/A.app', '/Opt/A Beta.app']],
  ['win32', 'cursor', [String.raw`C:\L\Programs\cursor\Cursor.exe`]],
])('on %s finds the application of %s', async (platform, id, paths) => {
  const { get } = machine(Object.fromEntries(paths.map((path) => [path, 1])), { platform });
  expect((await get(id))?.url).toBe(paths.at(-1));
});

it('renders once for each version of an application', async () => {
  const times: Record<string, number> = { '/Applications/Claude.app': 1 };
  const { get, render } = machine(times);
  const [first] = await Promise.all([get('claude'), get('claude')]);
  expect(await get('claude')).toEqual(first);
  times['/Applications/Claude.app/Contents/Info.plist'] = 2;
  expect((await get('claude'))?.v).not.toBe(first?.v);
  expect(render).toHaveBeenCalledTimes(2);
});

it('gives up a hanging render for good, and searches every ten minutes at most', async () => {
  vi.useFakeTimers();
  const { get, mdfind, render } = machine({ '/Opt/C.app': 1 }, { render: vi.fn(() => new Promise<null>(() => {})) });
  const hanging = get('claude');
  await vi.advanceTimersByTimeAsync(5000);
  expect([await hanging, await get('claude')]).toEqual([null, null]);
  await vi.advanceTimersByTimeAsync(600_000);
  expect([await get('claude'), await get('claude')]).toEqual([null, null]);
  expect(mdfind).toHaveBeenCalledTimes(2);
  expect(render).toHaveBeenCalledTimes(1);
});

it.each([
  ['#f0eeeb', true],
  ['#d97757', false],
])('cuts a tile of %s from its shadow and judges its edge', async (fill, light) => {
  const image = sharp(
    Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256">
      <rect x="24" y="40" width="208" height="208" opacity="0.3"/>
      <rect x="24" y="24" width="208" height="208" rx="40" fill="${fill}"/><rect x="48" y="48" width="160" height="160"/>
    </svg>`),
  );
  const data = await image.clone().raw().toBuffer();
  expect(opaqueSquare({ data, width: 256, height: 256 })).toEqual({ x: 24, y: 24, size: 208 });
  const tile = await tileOf(await image.png().toBuffer());
  expect(tile?.light).toBe(light);
  expect(await sharp(Buffer.from(tile!.url.split(',')[1]!, 'base64')).metadata()).toMatchObject({ width: 64 });
});
