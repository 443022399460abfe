/*
 * Sends a notification to paired devices through their relays, builds the link to a device's
 * topic, and reports how long this computer has been idle. Sending and linking derive the topic
 * from the same rv, so a change to one must be made in the other.
 */
import type { PushPort } from '@lumivane/ai/bots/ports';
import { tx } from '@lumivane/core/i18n';
import { idleSeconds } from '@lumivane/runtime';
import { publishPush } from '../../push-relay/index.ts';
import { linkForDevice, pushDevice, sayToDevice } from '../../remote/index.ts';

const textOf = (count: number): string =>
  Math.floor(count) > 1 ? tx('{n} 件事等你', { n: Math.floor(count) }) : tx('Lumivane：有 Bot 需要你');

/** Tells paired phones that something waits for the owner, and nothing of what it is. */
export const pushPort: PushPort = {
  async send(devices, { botId, chatId, count }) {
    const place = `bots/${encodeURIComponent(botId)}/${encodeURIComponent(chatId)}`;
    // Repeated ids are dropped, and so are those without a push device. If none is left, nothing
    // is sent.
    const phones = [...new Set(devices)].flatMap((id) => {
      const device = pushDevice(id);
      const message = sayToDevice(id, () => textOf(count));
      return device ? { ...device, message, click: linkForDevice(id, place) } : [];
    });
    if (phones.length === 0) return;
    const { pushTopic } = await import('@lumivane/core/remote');
    await Promise.all(
      phones.map(({ relay, rv, message, click }) =>
        publishPush(relay.replace(/\/+$/, ''), { topic: pushTopic(rv), title: 'Lumivane', message, click }, 'bot-push'),
      ),
    );
  },
  async link(id) {
    const device = pushDevice(id);
    const url = device && URL.parse(device.relay);
    if (!url) return null;
    const { pushTopic } = await import('@lumivane/core/remote');
    return `ntfy://${url.host}/${pushTopic(device.rv)}${url.protocol === 'http:' ? '?secure=false' : ''}`;
  },
  async localIdleSec() {
    const faked = process.env.KQ_USER_DATA && process.env.KQ_BOT_FAKE_IDLE?.trim();
    // A missing or non-numeric value ends as NaN and so gives the real idle time; "-5" becomes 0,
    // and "90" stays 90.
    const seconds = faked ? Number(faked) : Number.NaN;
    return Number.isFinite(seconds) ? Math.max(0, seconds) : idleSeconds();
  },
};
