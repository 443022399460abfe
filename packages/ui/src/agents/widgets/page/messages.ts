/*
 * Turns whatever a frame posts into one of a few known messages, or into undefined.
 * `parseHostMessage` checks the nonce for all but the greeting, then checks each kind's fields and
 * builds a new object from them, so that extra properties are left behind. Numbers are brought
 * into range, addresses are normalised and state is copied through JSON.
 */
import { sanitizeWidgetPrompt, WIDGET_LIMITS } from '@lumivane/ai/widgets';

export type HostMessage =
  | { t: 'hello' | 'ready' | 'pong' }
  | { t: 'height'; h: number }
  | { t: 'state'; data: Record<string, unknown> }
  | { t: 'prompt'; text: string }
  | { t: 'link'; url: string }
  | { t: 'error'; message: string };

const MAX_ADDRESS = 2000;

export const frameHeight = (wanted: number): number => Math.min(1600, Math.max(40, Math.ceil(wanted)));

const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;

function copyOfState(data: unknown): Record<string, unknown> | undefined {
  try {
    // `stringify` throws on a BigInt or a cycle, which counts as no state. The limit is compared
    // with the length of the JSON text, not of the values alone.
    const text = isPlainObject(data) && JSON.stringify(data);
    return text && text.length <= WIDGET_LIMITS.stateBytes ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** What a frame said, if it holds up. The model's scripts run beside the bridge and can post anything. */
export function parseHostMessage(message: unknown, nonce: string): HostMessage | undefined {
  if (!isPlainObject(message)) return undefined;
  const { t } = message;
  // The greeting is accepted before the nonce check. With an empty `nonce` it is the only message
  // that gets through.
  if (t === 'hello') return { t };
  if (!nonce || message.nonce !== nonce) return undefined;
  switch (t) {
    case 'ready':
    case 'pong':
      return { t };
    case 'height': {
      // `Number` would throw on an object whose `valueOf` and `toString` are not functions, and
      // would make 0 of null. Numeric strings pass: '99.2' becomes a height of 100.
      const h = typeof message.h === 'object' ? Number.NaN : Number(message.h);
      return Number.isFinite(h) && h >= 0 ? { t, h: frameHeight(h) } : undefined;
    }
    case 'state': {
      const data = copyOfState(message.data);
      return data && { t, data };
    }
    case 'prompt': {
      const text = sanitizeWidgetPrompt(message.text);
      return text ? { t, text } : undefined;
    }
    case 'link': {
      // `URL.parse` gives null instead of throwing, and without a base a relative address such as
      // 'notes' fails too.
      const url = typeof message.url === 'string' && message.url.length <= MAX_ADDRESS && URL.parse(message.url);
      return url && /^https?:$/.test(url.protocol) ? { t, url: url.href } : undefined;
    }
    case 'error':
      if (typeof message.message !== 'string') return undefined;
      // Tab and line feed are outside the ranges and stay. The cut comes last, so removed
      // characters do not count towards the 1000.
      return { t, message: message.message.replace(/[\x00-\x08\x0b-\x1f\x7f]/g, '').slice(0, 1000) };
  }
  return undefined;
}
