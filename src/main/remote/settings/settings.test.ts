/*
 * Tests the settings file, the device list and the pairing code against real files in a temporary
 * folder. Time is a plain variable that the tests move by hand, so days pass without waiting.
 * Devices and settings share one file, and several tests read its raw text to see what was really
 * written.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { saveFileNow, setAside } from '../../save/index.ts';
import { createPairingCode } from './code.ts';
import { createDevices } from './devices.ts';
import { type Device, openSettings } from './file.ts';

const DAY = 86_400_000;
let path = '';
let time = 0;
/**
 * Uses the real saving functions, so setting aside and replacing files are tested along with the
 * settings.
 */
const open = () => openSettings(path, { saveFileNow, setAside });
/**
 * Has a pairing key, without which removal would leave no entry among the revoked, and no tier, so
 * the default applies.
 */
const device = (id: string, lastSeen = time): Device => ({
  id,
  name: id,
  hash: '',
  created: 0,
  lastSeen,
  rv: `rv-${id}`,
});

beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'remote-')), 'remote.json');
  // Far enough from zero that a last use 120 days ago is still a positive time.
  time = 200 * DAY;
});

it('reads each field by its own rule, and keeps one identity from before the first write', () => {
  const settings = open();
  const { hostId, ...rest } = settings.loadCfg();
  // Sixteen random bytes make 22 characters in base64url without padding.
  expect(hostId).toMatch(/^[\w-]{22}$/);
  expect(settings.loadCfg().hostId).toBe(hostId);
  expect(rest).toEqual({
    enabled: false,
    port: 47615,
    devices: [],
    tunnel: true,
    phoneControl: true,
    tailscale: false,
    revoked: [],
  });
  // Only "a.b" and the nine numbered hosts are valid names. Of these ten the first eight stay:
  // "a.b" and host-0 to host-6, which are places 4 to 10 of the list.
  const names = ['a.b', 'UP.x', 'dot.', '-x', ...Array.from({ length: 9 }, (_, index) => `host-${index}`)];
  writeFileSync(
    path,
    JSON.stringify({
      enabled: 1,
      port: 'x',
      tailscale: 'yes',
      hosts: names,
      hostId: 'mine',
      devices: [null, device('a')],
    }),
  );
  expect(settings.loadCfg().devices).toEqual([device('a')]);
  // Each field has its own reading: 1 counts as enabled, "x" is no number and gives the default
  // port, and tailscale takes nothing but true.
  expect(settings.loadCfg()).toMatchObject({ enabled: true, port: 47615, tailscale: false, hostId: 'mine' });
  expect(settings.loadCfg().hosts).toEqual(['a.b', ...names.slice(4, 11)]);
});

it('loses no pairing to a damaged file: it is copied aside before anything replaces it', () => {
  const whole = JSON.stringify({ devices: [device('a')], authMigrated: 1 });
  // Without its last nine characters the text is no longer valid JSON.
  writeFileSync(path, whole.slice(0, -9));
  const settings = open();
  createDevices(settings, () => time).migrateCfg();
  // Migration stops at an unreadable file; going on would have saved an empty device list over it.
  expect(readFileSync(path, 'utf8')).toBe(whole.slice(0, -9));
  settings.saveCfg({ ...settings.loadCfg(), enabled: true });
  const copies = readdirSync(join(path, '..')).map((name) => readFileSync(join(path, '..', name), 'utf8'));
  expect(copies).toContain(whole.slice(0, -9));
});

it('renews a device in use, and purges one that was forgotten for long', () => {
  const settings = open();
  const devices = createDevices(settings, () => time);
  const old = [
    device('used', time - 30 * DAY + 3600_000),
    device('idle', time - 31 * DAY),
    device('gone', time - 120 * DAY),
  ];
  // Marked as migrated, since migration would otherwise set each last use to now and nothing would
  // be purged.
  settings.saveCfg({ ...settings.loadCfg(), devices: old, authMigrated: 1 });
  devices.migrateCfg();
  expect(settings.loadCfg().devices.map(({ id }) => id)).toEqual(['used', 'idle']);
  expect(settings.loadCfg().devices.map((each) => devices.isExpired(each))).toEqual([false, true]);
  devices.renew('used');
  expect(devices.find('used')?.lastSeen).toBe(time);
  // One minute is less than the ten between two writes, so this second use is kept in memory and
  // the file still holds the first.
  time += 60_000;
  devices.renew('used');
  expect(devices.find('used')?.lastSeen).toBe(time - 60_000);
  // The use in memory is now exactly 30 days old, the one in the file a minute older; the later of
  // the two decides.
  time += 30 * DAY;
  expect(devices.isExpired(devices.find('used')!)).toBe(false);
});

it('keeps of a removed device only what tells it so', () => {
  const settings = open();
  const devices = createDevices(settings, () => time);
  settings.saveCfg({ ...settings.loadCfg(), devices: [device('a'), { ...device('b'), perm: 'operate' }] });
  // No stored tier gives the default "approve", and an unknown device gets "view".
  expect([devices.permOf('a'), devices.permOf('b'), devices.permOf('c')]).toEqual(['approve', 'operate', 'view']);
  devices.remove('a');
  expect(settings.loadCfg()).toMatchObject({ devices: [{ id: 'b' }], revoked: [{ id: 'a', at: time }] });
  expect(readFileSync(path, 'utf8')).not.toContain('rv-a');
});

it('shows each device under a name of its own, on one line', () => {
  const settings = open();
  const devices = createDevices(settings, () => time);
  settings.saveCfg({ ...settings.loadCfg(), devices: [device('a'), device('b'), device('c')] });
  const renamed = (id: string, name: unknown) => {
    devices.rename(id, name);
    return devices.find(id)?.name;
  };
  expect(renamed('a', ' Mum’s\n\u202ephone ')).toBe('Mum’s phone');
  // Case and the invisible soft hyphen make no difference between names. The second device gets 2;
  // the third finds both the plain name and 2 taken, and gets 3.
  expect([renamed('b', 'mum’s phone'), renamed('c', 'Mum’s\u00ad phone')]).toEqual([
    'mum’s phone 2',
    'Mum’s\u00ad phone 3',
  ]);
  // A name of nothing visible is ignored. A device's own name is not among the others, so taking
  // it again adds no number.
  expect([renamed('a', '\u200b'), renamed('a', 'Mum’s phone')]).toEqual(['Mum’s phone', 'Mum’s phone']);
  expect([renamed('a', '👩‍🚀'.repeat(30)), renamed('gone', 'x')]).toEqual([
    expect.stringMatching(/^(👩‍🚀)+/u),
    undefined,
  ]);
});

it('offers one code at a time, for ten minutes', () => {
  const codes = createPairingCode(
    () => time,
    () => {},
  );
  const first = codes.make('view');
  expect(first).toMatchObject({ code: expect.stringMatching(/^\d{6}$/), perm: 'view' });
  // An unknown tier falls back to the default instead of failing.
  expect(codes.make('root')).toMatchObject({ perm: 'approve' });
  // Compares the objects, not the digits, which could by chance be the same twice.
  expect(codes.get()).not.toBe(first);
  // One millisecond past the end. The real timer has not fired, so get itself must notice that the
  // code is over.
  time += 600_001;
  expect(codes.get()).toBeNull();
});

it('replaces no pairings by settings that somebody took while the file could not be read', () => {
  const settings = open();
  settings.saveCfg({ ...settings.loadCfg(), devices: [device('a')] });
  const text = readFileSync(path, 'utf8');
  rmSync(path);
  // A link to itself makes reading fail with ELOOP, unlike a missing file, which counts as empty
  // settings.
  symlinkSync(path, path);
  const taken = settings.loadCfg();
  rmSync(path);
  writeFileSync(path, text);
  // The file is whole again, but nobody has loaded it since the failure, so the remembered error
  // still blocks saving.
  expect(() => settings.saveCfg({ ...taken, enabled: true })).toThrow('ELOOP');
  // Loading happens before saving here, and a successful read clears the error.
  settings.saveCfg({ ...settings.loadCfg(), enabled: true });
  expect(settings.loadCfg()).toMatchObject({ enabled: true, devices: [{ id: 'a' }] });
});
