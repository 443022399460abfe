import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { BotHost } from '@lumivane/ai/bots/host';
import { getFolder, onApp } from '@lumivane/runtime';
import { handle } from '../../channels/index.ts';
import { resolvedVaultRoot } from '../../library/index.ts';
import { onDeviceRevoked, setBotSocketHandler } from '../../remote/index.ts';
import type { BotLinks, LinksPorts } from './links.ts';

const NOT_READY = 1013;
/** So long after the start the links may take the processor. */
const START_PAUSE = 3000;

/** Tells computers that share the library where this one is, now and whenever that changes. */
export const publishAddresses = async (host: { id: string; name: string }): Promise<() => void> =>
  (await import('./addresses.ts')).publishAddresses(host, resolvedVaultRoot);

/** Other devices at the bots of this computer, and this computer at the bots of others. Both load with their first use. */
export function registerBotLinks(botHost: () => Promise<BotHost | null>, open: LinksPorts['open']): void {
  setBotSocketHandler(async (socket, device) => {
    const [host, { serveBotSocket }] = await Promise.all([botHost(), import('./sockets.ts')]);
    if (!host) socket.close(NOT_READY, 'bot host not ready');
    // The device may have been removed while the bots started.
    else if (socket.readyState === socket.OPEN) serveBotSocket(socket, device, host);
  });
  onDeviceRevoked(async (device) => (await import('./sockets.ts')).forgetBotDevice(device));

  const file = join(getFolder('userData'), 'bots', 'links.json');
  let loading: Promise<BotLinks> | undefined;
  async function load(): Promise<BotLinks> {
    const [{ createBotLinks }, { createLinkFile }, { cipher }] = await Promise.all([
      import('./links.ts'),
      import('./link-file.ts'),
      import('../services/index.ts'),
    ]);
    const links = createBotLinks({ file: createLinkFile(file, cipher), open });
    onApp('willQuit', links.close);
    links.follow();
    return links;
  }
  const links = () => {
    loading ??= load();
    return loading;
  };
  const isUsed = () => loading !== undefined || existsSync(file);

  handle('botc:list', async (sender) => (isUsed() ? (await links()).list(sender) : []));
  handle('botc:addrs', async (_, host) => (await import('./addresses.ts')).addressesOfHost(resolvedVaultRoot(), host));
  handle('botc:pair', async (sender, request) => (await links()).pair(sender, request));
  handle('botc:forget', async (sender, link) => (await links()).forget(sender, link));
  handle('botc:wake', async () => (isUsed() ? (await links()).wake() : undefined));
  handle('botc:rpc', async (sender, call) => (await links()).rpc(sender, call));
  handle('botc:secret', async (sender, secret) => (await links()).secret(sender, secret));
  handle('botc:input', async (sender, input) => (await links()).input(sender, input));
  handle('botc:frame-ack', async (sender, frame) => (await links()).acknowledge(sender, frame));
  if (isUsed()) setTimeout(() => void links(), START_PAUSE).unref();
}
