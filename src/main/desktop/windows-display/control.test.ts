/*
 * Runs `createWinScreen` against a made-up Windows and checks what it reports, sends and leaves
 * behind. `windows` turns a `World` into the dependencies: a local socket server plays the
 * driver's pipe, while `ps` tells the scripts apart by their text and answers from the world's
 * fields. Both note what reached them, in `commands` and `scripts`, so the tests can check the
 * order and number of calls as well as the results. A world changes while it is used: layouts are
 * taken off as they are read, and a successful install sets `driver` and opens the pipe.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import type { AdDisplay } from '@lumivane/ai/desktop';
import type { Rect } from '@lumivane/core/channels';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createSandbox } from '../../../../tests/harness/index.ts';
import { createWinScreen, type WinScreenDeps } from './control.ts';
import { PNP_PS, VDD_HWID } from './devices.ts';
import { DISPLAYS_PS } from './display-query.ts';
import { vddPackage } from './install.ts';
import { ARCH_PS } from './install-scripts.ts';
import { openReasonText } from './texts.ts';

const area = (x: number, width: number, height = 1080): Rect => ({ x, y: 0, width, height });
const device = (status: string, more = {}) => ({
  ...{ name: 'Virtual Display Driver', id: 'ROOT\\DISPLAY\\0000', status, present: true, hw: [VDD_HWID] },
  ...more,
});
/**
 * Recognised by its name alone: the hardware id is not `VDD_HWID`, which is what makes `vddOld`
 * count the device as an old installation.
 */
const OLD = { name: 'IddSampleDriver Device HDR', hw: ['Root\\IddSampleDriver'] };

const source = (number: number, flags: number, isVdd = true, hasMonitor = true) => ({
  name: `\\\\.\\DISPLAY${number}`,
  string: isVdd ? 'Virtual Display Driver' : 'Karte',
  id: isVdd ? VDD_HWID : 'PCI',
  flags,
  monitors: hasMonitor ? [{ name: 'm', id: isVdd ? 'MONITOR\\MTT1337' : 'MONITOR\\GSM' }] : [],
});
/**
 * The name is in lower case here and in upper case in `source`, so a screen is found for its
 * source only if the case is ignored.
 */
const screen = (number: number, bounds: Rect, primary = false) => ({
  name: `\\\\.\\display${number}`,
  ...bounds,
  primary,
});
const MAIN = screen(1, area(0, 3840, 2160), true);
const layout = (sources: object[], ...screens: object[]) =>
  JSON.stringify({ dpi: true, sources: [source(1, 5, false), ...sources], screens: [MAIN, ...screens] });
const EXTENDED = layout([source(5, 1)], screen(5, area(3840, 1920)));
const EMPTY = layout([]);

const LISTED: AdDisplay[] = [
  { id: '65537', bounds: area(0, 3840, 2160), scale: 1.5, is_primary: true },
  { id: '131073', bounds: area(3840, 1920), scale: 1 },
];

/**
 * `pkg` gives it in upper case, unlike Node's own hex digests, so a plain comparison of the two
 * would fail.
 */
const ZIP_SHA = createHash('sha256').update('zip').digest('hex');

interface World {
  devices?: object[] | Error;
  /** One after the other; the last one stays. */
  layouts?: (string | Error)[];
  /** Nothing listens without it. */
  driver?: 'answers' | 'silent';
  /** What the elevated script does, given the folder of its files and the log to write. */
  elevated?(log: (text: string) => void, folder: string): string;
  arch?: string;
  download?: () => Response;
}

async function windows(world: World) {
  const { path } = createSandbox();
  mkdirSync(path('temporary'));
  mkdirSync(path('logs'));
  const commands: string[] = [];
  const listen = async () => {
    const server = createServer((socket) => {
      socket.once('data', (bytes) => {
        commands.push(bytes.toString('utf16le'));
        // Closing the connection without sending a byte is the whole answer. A silent driver takes
        // the command but leaves the socket open, so the caller has to give up by itself.
        // `world.driver` is read this late because an install can change it.
        if (world.driver === 'answers') socket.end();
      });
      socket.on('error', () => {});
      onTestFinished(() => void socket.destroy());
    });
    await new Promise<void>((resolve) => server.listen(path('pipe'), resolve));
    onTestFinished(() => void server.close());
  };
  if (world.driver) await listen();
  const scripts: string[] = [];
  const give = (answer: string | Error) => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const deps: WinScreenDeps = {
    platform: 'win32',
    pipe: path('pipe'),
    tmpdir: path('temporary'),
    logs: path('logs'),
    // Waits end at once, so the retries of `open` take no real time.
    sleep: async () => {},
    fetch: vi.fn(async () => world.download?.() ?? new Response('zip')),
    pkg: (arch) => (/amd64/i.test(arch) ? { url: 'https://x/vdd.zip', sha256: ZIP_SHA.toUpperCase() } : undefined),
    async ps(script) {
      if (script === PNP_PS) {
        scripts.push('devices');
        const { devices = [] } = world;
        return give(devices instanceof Error ? devices : JSON.stringify(devices));
      }
      if (script === DISPLAYS_PS) {
        scripts.push('layout');
        const { layouts = [EXTENDED] } = world;
        // Each read takes one layout off the list until a single one remains: `[EMPTY, busy,
        // EXTENDED]` gives these three in turn and `EXTENDED` from then on.
        return give(layouts.length > 1 ? layouts.shift()! : layouts[0]!);
      }
      if (script === ARCH_PS) {
        scripts.push('architecture');
        return world.arch ?? 'AMD64\r\n';
      }
      // What is none of the three queries is taken for the call that starts the elevated script.
      // The log's name is found in `install.ps1` itself, as it isn't known beforehand; if the
      // script names none, the case fails here.
      scripts.push('install');
      const [folder = ''] = readdirSync(path('temporary'));
      const log = /'(jx-vdd-[^']*\.log)'/.exec(readFileSync(path('temporary', folder, 'install.ps1'), 'utf8'))![1]!;
      const answer = world.elevated!((text) => writeFileSync(path('logs', log), text), path('temporary', folder));
      // Only this answer brings the driver up. The pipe must be listening before `ps` returns, so
      // that a ping right after the install is answered.
      if (answer === 'EXIT 0') {
        world.driver = 'answers';
        await listen();
      }
      return answer;
    },
  };
  return {
    ...createWinScreen(deps),
    deps,
    scripts,
    commands,
    left: () => [...readdirSync(path('temporary')), ...readdirSync(path('logs'))],
  };
}
const none = async () => [];

// The last column counts the device queries of two `status` calls in a row. A driver that answers
// needs none, as the pipe is asked first. A list that was read serves the second call too, but a
// failed read isn't kept, so it happens twice.
it.each([
  ['a driver that answers', { driver: 'answers' }, { driver: 'installed' }, 0],
  ['no device', {}, { driver: 'missing' }, 1],
  ['one that was taken out', { devices: [device('Unknown', { present: false })] }, { driver: 'missing' }, 1],
  ['another maker’s', { devices: [device('OK', { name: 'Other', hw: ['Root\\Other'] })] }, { driver: 'missing' }, 1],
  ['a disabled device', { devices: [device('Error')] }, { driver: 'unknown', error: /没在运行/ }, 1],
  [
    'one that keeps silent',
    { devices: [device('OK')], driver: 'silent' },
    { driver: 'installed', error: /没有回应/ },
    1,
  ],
  ['an old one', { devices: [device('OK', OLD)] }, { driver: 'installed', error: /装着旧版/ }, 1],
  ['an old one that fails', { devices: [device('Error', OLD)] }, { driver: 'unknown', error: /装着旧版/ }, 1],
  [
    'an unreadable list',
    { devices: new Error('Get-PnpDevice :\n 拒绝访问') },
    { driver: 'unknown', error: /: 拒绝访问$/ },
    2,
  ],
] as const)('tells the driver’s state: %s', async (_, world, { driver, ...expected }, queries) => {
  const { status, scripts } = await windows(world as World);
  const told = await status();
  expect(told.driver).toBe(driver);
  if ('error' in expected) expect(told.error).toMatch(expected.error);
  else expect(told.error).toBeUndefined();
  await status();
  expect(scripts).toEqual(Array(queries).fill('devices'));
});

it('finds its display in the other program’s list', async () => {
  const { open, commands } = await windows({});
  expect(await open(async () => LISTED)).toEqual({ display: { id: '131073', bounds: area(3840, 1920), scale: 1 } });
  expect(commands).toEqual([]);
});

// The first read finds no display, so the driver is pinged and told to make one. The failed second
// read counts as no news and the third finds the display, so two of the five possible reads are
// not needed.
it('asks the driver for a display when it has none, and waits for it', async () => {
  const layouts = [EMPTY, new Error('busy'), EXTENDED];
  const { open, commands, scripts } = await windows({ driver: 'answers', layouts });
  expect(await open(async () => LISTED)).toHaveProperty('display');
  expect(commands).toEqual(['PING', 'SETDISPLAYCOUNT 1']);
  expect(scripts).toEqual(['layout', 'layout', 'layout']);
});

/**
 * The virtual screen covers exactly the rectangle of `MAIN`. The other mirrored case has an active
 * source without a screen of its own.
 */
const MIRRORED = layout([source(5, 1)], screen(5, area(0, 3840, 2160)));

// The last column holds what reached the pipe. Only `none` sends the count: in the other cases the
// layout already has the virtual display, the layout can't be read, or no driver answers the ping.
it.each([
  ['missing', { layouts: [EMPTY] }, '还没装', []],
  ['off', { layouts: [EMPTY], devices: [device('Error')] }, '重新启用', []],
  ['old', { layouts: [EMPTY], devices: [device('Error', OLD)] }, '卸载', []],
  ['not_answering', { layouts: [EMPTY], devices: [device('OK')] }, '重装', []],
  ['not_answering', { layouts: [EMPTY], devices: new Error('denied') }, '（denied）', []],
  ['none', { layouts: [EMPTY], driver: 'answers' }, '扩展这些显示器', ['PING', 'SETDISPLAYCOUNT 1']],
  ['detached', { layouts: [layout([source(5, 0)])], driver: 'answers' }, '扩展这些显示器', []],
  ['mirrored', { layouts: [layout([source(5, 1)])], driver: 'answers' }, '复制别的屏幕', []],
  ['mirrored', { layouts: [MIRRORED] }, '复制别的屏幕', []],
  ['layout', { layouts: ['Add-Type : 出现编译错误。'] }, '读不到屏幕排列', []],
  ['layout', { layouts: [new Error('Add-Type : 编译错误')] }, 'Add-Type : 编译错误', []],
  ['no_match', {}, '\\\\.\\display5（1920×1080 @ (3840, 0)）', []],
] as const)('says what keeps it from opening: %s', async (reason, world, text, sent) => {
  const { open, commands } = await windows(world as unknown as World);
  const listDisplays = vi.fn(none);
  const result = await open(listDisplays);
  expect(result).toMatchObject({ reason, error: expect.stringContaining(text) });
  expect(commands).toEqual(sent);
  // The other program is asked only once a screen was picked, and then three times before giving
  // up.
  expect(listDisplays).toHaveBeenCalledTimes(reason === 'no_match' ? 3 : 0);
  const { detail } = result as { detail?: string };
  const forPerson = openReasonText(reason, detail);
  // The phrase means "ask the user" and belongs in the model's text; a person must not be told to
  // ask themselves.
  expect(forPerson).not.toContain('请用户');
  if (reason === 'layout' || reason === 'no_match') expect(forPerson).toContain(detail);
});

it('does nothing elsewhere', async () => {
  const { deps, scripts } = await windows({});
  const elsewhere = createWinScreen({ ...deps, platform: 'linux' });
  expect(await elsewhere.status()).toEqual({ driver: 'unknown' });
  expect(await elsewhere.open(none)).toMatchObject({ reason: 'platform' });
  expect(await elsewhere.install()).toMatchObject({ ok: false, error: expect.stringContaining('Windows') });
  // These dependencies would still answer, so the empty list shows that the platform is checked
  // before a script runs.
  expect(scripts).toEqual([]);
});

// Both calls start together, but the queue runs them one by one. The second finds the driver
// answering, so each script and the download appear once.
it('installs the driver once, however often it is asked', async () => {
  let script = '';
  const { install, status, scripts, left, deps } = await windows({
    elevated(log, folder) {
      script = readFileSync(join(folder, 'install.ps1'), 'utf8');
      expect(readFileSync(join(folder, 'vdd.zip'), 'utf8')).toBe('zip');
      // The log begins with a byte order mark and has Windows line ends; `RESULT` must be found
      // all the same.
      log('\ufeffsetupapi 0\r\nRESULT OK\r\n');
      return 'EXIT 0';
    },
  });
  expect(await Promise.all([install(), install()])).toEqual([{ ok: true }, { ok: true }]);
  expect(scripts).toEqual(['devices', 'architecture', 'install']);
  expect(deps.fetch).toHaveBeenCalledOnce();
  // Windows PowerShell reads a script without a byte order mark in the system's code page, which
  // would garble text beyond ASCII.
  expect(script).toMatch(/^\ufeff/);
  expect(script).toContain(ZIP_SHA.toUpperCase());
  expect(left()).toEqual([]);
  expect(await status()).toEqual({ driver: 'installed' });
});

const refused = (output: string, log = '') => ({
  elevated: (write: (text: string) => void) => {
    write(log);
    return output;
  },
});
const OLD_FOUND = 'RESULT OLD IddSampleDriver Device HDR (ROOT\\DISPLAY\\0000)';

// The old one turns up late because the device list can't be read, so only the script's log tells
// of it. With `EXIT 7` the log says OK, yet nothing listens, as only `EXIT 0` starts the driver in
// this world. Without a `RESULT` line, the exit code and the log's text are told instead.
it.each([
  ['the user declines', refused('CANCEL'), '没有允许管理员权限'],
  ['the user declines, in words', refused('ERR 操作已被用户取消。'), '没有允许管理员权限'],
  ['Windows refuses', refused('EXIT 1', 'setupapi 5\nRESULT ERR SetupAPI 0x00000005'), '失败：SetupAPI 0x00000005'],
  ['the script breaks off', refused('EXIT 1', 'settings C:\\x'), '失败：exit 1: settings C:\\x'],
  ['nothing comes back', refused(''), '失败：no result'],
  ['an old one turns up late', { ...refused('EXIT 4', OLD_FOUND), devices: new Error('denied') }, '装着旧版'],
  ['an old one is known', { devices: [device('OK', OLD)] }, '装着旧版'],
  ['Windows must restart', refused('EXIT 3010', 'RESULT REBOOT'), '重启电脑后才能用'],
  ['it does not start', refused('EXIT 7', 'RESULT OK'), '还没运行起来'],
  ['the download was changed', { download: () => new Response('zap') }, '校验不对'],
  ['there is no download', { download: () => new Response('', { status: 404 }) }, 'HTTP 404'],
  ['the processor is another', { arch: 'x86' }, '（x86）'],
] as const)('says why the driver is not there: %s', async (_, world, text) => {
  const { install, left, scripts } = await windows(world as World);
  expect(await install()).toEqual({ ok: false, error: expect.stringContaining(text) });
  expect(left()).toEqual([]);
  // A refusal that can be known beforehand must not bring up the question for administrator
  // rights.
  expect(scripts.includes('install')).toBe('elevated' in world);
});

// The processor's name may come with spaces, a line end and in either case. AMD64 gets the package
// whose name says x86, while x86 itself gets none.
it('takes the package for the machine’s own processor', () => {
  expect(vddPackage(' arm64\r\n')?.url).toMatch(/25\.7\.23\/VirtualDisplayDriver-ARM64\.Driver\.Only\.zip$/);
  expect(vddPackage('AMD64')?.url).toMatch(/-x86\.Driver\.Only\.zip$/);
  expect(vddPackage('x86')).toBeUndefined();
});
