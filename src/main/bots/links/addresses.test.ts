/*
 * Runs the address publisher against a temporary library folder, with the remote and sync modules
 * mocked, and checks that hosts/me.json appears only after a bot's host.json names this computer's
 * id.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { publishAddresses } from './addresses.ts';

vi.mock('../../remote/index.ts', () => ({
  onRemoteChanged() {},
  remoteAddrs: () => ({ lan: ['http://192.168.1.5:1'], ts: null, pub: 'https://me.example' }),
}));
vi.mock('../../sync/index.ts', () => ({ syncSoon() {} }));

it('tells a library where this computer is only once one of its bots lives here', async () => {
  const root = mkdtempSync(join(tmpdir(), 'addresses-'));
  const published = () => existsSync(join(root, '.bots/hosts/me.json'));
  const claim = (id: string) => writeFileSync(join(root, '.bots/b_ada/host.json'), JSON.stringify({ id }));
  const publish = publishAddresses({ id: 'me', name: 'Desk' }, () => root);
  mkdirSync(join(root, '.bots/b_ada'), { recursive: true });
  for (const id of ['', 'stranger']) {
    claim(id);
    publish();
    // Publishing runs in the background and gives nothing to await, so a refusal shows only as a
    // file still missing after a pause.
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(published()).toBe(false);
  }
  claim('me');
  publish();
  await vi.waitFor(() => expect(published()).toBe(true), 5000);
});
