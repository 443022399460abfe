import { createBotClient, type WsLike } from '@lumivane/ai/bots/wire';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { expect, onTestFinished } from 'vitest';
import { WebSocket } from 'ws';
import type { Application, TestPhone } from '../harness/index.ts';

const base64 = {
  encode: (bytes: Uint8Array) => Buffer.from(bytes).toString('base64'),
  decode: (text: string) => new Uint8Array(Buffer.from(text, 'base64')),
};

/** Pairs a phone that lets the computer operate it, as its app does. Gives what takes it off the line. */
export async function offerPhone({ page }: Application, port: number, phone: TestPhone, perm: DevicePerm = 'approve') {
  const code = await page.evaluate(async (level) => {
    await window.kq.remote.set({ enabled: true });
    return (await window.kq.remote.newCode(level)).code;
  }, perm);
  const paired = await fetch(`http://127.0.0.1:${port}/pair`, {
    method: 'POST',
    body: JSON.stringify({ code, name: 'Pixel', kind: 'phone' }),
  });
  const { token } = (await paired.json()) as { token: string };
  const client = createBotClient({
    authFrame: async () => ({ auth: token }),
    url: async () => `ws://127.0.0.1:${port}/bot`,
    socket: (address) => new WebSocket(address) as unknown as WsLike,
    base64,
    log() {},
    device: { offer: { name: 'Pixel', kind: 'phone' }, handle: phone.answer },
  });
  onTestFinished(client.close);
  // A turn has the phone's tools only once the computer knows of it.
  await expect.poll(() => page.evaluate(async () => (await window.kq.remote.phones()).length)).toBeGreaterThan(0);
  return client.close;
}
