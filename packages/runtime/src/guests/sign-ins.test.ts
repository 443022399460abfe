import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { keepSealed } from './sign-ins.ts';

it('gives sign-ins back that the browser has deleted while the keychain was away', async () => {
  const { DatabaseSync } = await import('node:sqlite');
  const profile = mkdtempSync(join(tmpdir(), 'profile-'));
  onTestFinished(() => rmSync(profile, { recursive: true }));
  const folder = join(profile, 'Default');
  expect(await keepSealed(profile, async () => true)).toBe(true);
  mkdirSync(folder);
  const database = new DatabaseSync(join(folder, 'Cookies'));
  onTestFinished(() => database.close());
  database.exec('CREATE TABLE cookies (name TEXT UNIQUE, encrypted_value BLOB)');
  const set = (name: string, value: string) =>
    database.prepare('INSERT INTO cookies VALUES (?, ?)').run(name, Buffer.from(value));
  const all = () =>
    database
      .prepare('SELECT * FROM cookies ORDER BY name')
      .all()
      .map(({ name, encrypted_value: value }) => `${name}=${Buffer.from(value as Uint8Array)}`);
  const start = async (isOpen: boolean) => {
    expect(await keepSealed(profile, async () => isOpen)).toBe(isOpen);
    if (!isOpen) database.exec(`DELETE FROM cookies WHERE CAST(encrypted_value AS TEXT) LIKE 'v11%'`);
  };
  set('plain', 'v10');
  set('shop', 'v11 old');
  set('site', 'v11');
  await start(false);
  set('shop', 'v10 new');
  // Once more, without it.
  await start(false);
  expect(all()).toEqual(['plain=v10', 'shop=v10 new']);
  database.exec('ALTER TABLE cookies ADD COLUMN source TEXT');
  await start(true);
  expect(all()).toEqual(['plain=v10', 'shop=v10 new', 'site=v11']);
  expect(readdirSync(folder)).toEqual(['Cookies']);
});
