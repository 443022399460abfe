import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type MessageBus, sessionBus } from '@jellybrick/dbus-next';
import { onTestFinished, type TestContext, vi } from 'vitest';
import { needPeer } from './peers.ts';

/** Gives the test a desktop's bus of its own, and a program on it that plays the desktop. */
export async function ownSessionBus(test: Pick<TestContext, 'skip'>): Promise<MessageBus> {
  const daemon = spawn(needPeer(test, 'dbus-daemon'), ['--session', '--nofork', '--print-address']);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    daemon.kill();
  });
  const [address] = await once(daemon.stdout, 'data');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', String(address).trim());
  return sessionBus();
}
