import type { BotHost } from '@lumivane/ai/bots/host';
import { type HostEvent, LOCAL_DEVICE, type RpcErrorCode } from '@lumivane/core/bots';
import type { BotCall, BotReply } from '@lumivane/core/channels';
import type { AppWindow, Sender } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import { virtualDevice } from '../remote/index.ts';
import { isUnseen } from '../window-list/index.ts';
import { type FrameFlow, frameFlow } from './frame-flow.ts';

const refuse = (code: RpcErrorCode, message: string): BotReply => ({ ok: false, error: { code, message } });

/** By page, the client that stands for it, and which load of the page that is. */
const attached = new Map<number, { load: number; flow?: FrameFlow; detach(): void }>();

function detach(page: number): void {
  const { detach: end, flow } = attached.get(page) ?? {};
  end?.();
  flow?.dispose();
  attached.delete(page);
}

function attach(host: BotHost, { page, load }: Sender, window: AppWindow): void {
  if (attached.get(page)?.load === load) return;
  detach(page);
  const isPhone = window.role === 'phone';
  // Phones keep every message for replay, which pictures would fill.
  const flow = isPhone
    ? undefined
    : frameFlow(({ jpeg, ...frame }) => !window.isDestroyed() && sendTo(window, 'bot:frame', frame, jpeg));
  const end = host.attach({
    // The page alone names it, so that a screen that it has taken over stays its own when it reloads.
    id: `wc:${page}`,
    device: isPhone ? `remote:${virtualDevice(page) ?? page}` : LOCAL_DEVICE,
    send: (event: HostEvent) => sendTo(window, 'bot:event', event),
    ...(flow && { frame: flow.push }),
  });
  attached.set(page, { load, flow, detach: end });
  window.on('closed', () => detach(page));
}

/** Only the windows of this computer have a flow. */
const flowOf = ({ page, load }: Sender): FrameFlow | undefined => {
  const known = attached.get(page);
  return known?.load === load ? known.flow : undefined;
};

export const acknowledgeFrame = (sender: Sender, botId: string, n: number): void => flowOf(sender)?.ack(botId, n);

/** Passes on what a person does on a bot's screen. Nothing of it is answered or repeated. */
export function passInput(host: BotHost | undefined, sender: Sender, botId: string, events: unknown[]): void {
  if (flowOf(sender)) host?.input(`wc:${sender.page}`, botId, events);
}

/** Passes a page's request to the bots' host. The page becomes a client with its first one. */
export async function answerCall(
  startHost: () => Promise<BotHost | null>,
  sender: Sender,
  call: BotCall,
): Promise<BotReply> {
  const { window, page, load } = sender;
  if (!window || isUnseen(window)) return refuse('invalid', 'not for the library window');
  const host = await startHost();
  if (!host) return refuse('offline', 'Bot host failed to start');
  const known = attached.get(page);
  if (window.isDestroyed() || (known && known.load > load)) return refuse('invalid', 'the page has navigated away');
  if (window.role === 'phone' && call?.method === 'cards.secret') return refuse('invalid', 'not from a remote page');
  attach(host, sender, window);
  return host.handle(`wc:${page}`, call);
}
