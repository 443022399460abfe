import { mt } from '@lumivane/core/i18n';
import type { AdEnvelope, AdError, Disposition } from './tool.ts';

/** What other programs or a model have named, on one line and in reading order, so that it can't pass for our own words. */
export const onOneLine = (text: string): string =>
  text
    .replace(/\r\n|[\n\v\f\r\u0085\u2028\u2029]/g, '⏎')
    .replace(/\p{Cc}/gu, ' ')
    .replace(/[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '');

export const quoted = (text: string): string => mt(`「${onOneLine(text)}」`, `"${onOneLine(text)}"`);

/** A failure that the application itself reports. Unless told otherwise, nobody knows whether anything has happened. */
export const adFailure = (
  command: string,
  code: string,
  message: string,
  disposition: Disposition = { delivery: 'delivery_uncertain', retry: 'unknown' },
  details?: AdError['details'],
): AdEnvelope => ({ ok: false, command, error: { code, message, disposition, ...(details && { details }) } });

export const NOT_DELIVERED: Disposition = { delivery: 'not_delivered', retry: 'safe' };

export const isRetrySafe = (error: AdError | undefined): boolean => error?.disposition?.retry === 'safe';

/** The system remembers programs that have ended, and nothing can be read before it has forgotten them. */
export const isStaleInventory = (error: AdError | undefined): boolean =>
  error?.code === 'TIMEOUT' && error.details?.kind === 'inventory_unstable';

/** Successes too say that they must not be repeated, so what was delivered counts first. */
export function deliveryText({ delivery, retry }: Disposition): string {
  if (delivery === 'delivered_verified') return mt('已送达，效果已确认', 'delivered, and the effect was confirmed');
  if (delivery.startsWith('delivered')) return mt('已送达，效果没有确认', 'delivered, effect not confirmed');
  if (retry === 'safe') return mt('没送达，可以重来', 'not delivered; it is safe to try again');
  return mt(
    '可能已经生效，先看界面再决定，不要直接重试',
    'it may have taken effect: check the UI before deciding, do not simply retry',
  );
}

function explanation(error: AdError): string {
  if (isStaleInventory(error))
    return mt(
      '系统里有残留的应用记录，现在读不了界面：告诉用户，重启电脑或等几分钟',
      'the system has stale app records, so no interface can be read now: tell the user to restart the computer or to wait a few minutes',
    );
  // The tool's own advice would take the mouse without asking.
  if (error.code === 'POLICY_DENIED')
    return mt(
      '后台做不了这个动作：文字用 set_value，这种点击用 desktop_pointer',
      'this action cannot be done in the background: use set_value for text, and desktop_pointer for such clicks',
    );
  return error.message;
}

/** For the model and the settings page. It always begins with the code. */
export function adErrorText(error: AdError): string {
  const delivery = error.disposition ? deliveryText(error.disposition) : '';
  const text = [error.code, explanation(error)].filter(Boolean).join(mt('：', ': '));
  return delivery ? mt(`${text}（${delivery}）`, `${text} (${delivery})`) : text;
}
