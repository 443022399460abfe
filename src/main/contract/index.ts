import { loadRights } from '@lumivane/core/channels';
import { DEFAULT_DEVICE_PERM, type DevicePerm, permAllows, permLabel } from '@lumivane/core/device-rights';
import { tx } from '@lumivane/core/i18n';
import { fitArguments } from './shapes.ts';

export interface PhoneCall {
  /** What the device may now, as the computer's user has set it. */
  perm?: DevicePerm;
  channel: string;
  /** As they arrived. */
  args: readonly unknown[];
  /** What this call needs in place of the channel's own right. It opens no channel that phones may never use. */
  needed?: DevicePerm;
}

export type Verdict =
  /** The handler may run, with these arguments. */
  | { args: unknown[] }
  /** The call does nothing: it is answered at once, and with nothing. */
  | { ignored: true }
  /** The text for whoever holds the phone. */
  | { refusal: string };

/** Decides on a call from a paired phone, before its handler runs. */
export async function judgePhoneCall({ perm = DEFAULT_DEVICE_PERM, channel, ...call }: PhoneCall): Promise<Verdict> {
  const rights: Readonly<Record<string, unknown>> = await loadRights();
  const right = Object.hasOwn(rights, channel) ? (rights[channel] as AnyRight) : 'never';
  if (right === 'never') return { refusal: tx('电脑上不能远程调用 {ch}', { ch: channel }) };

  const fitted = fitArguments(channel, call.args);
  if ('misfit' in fitted) {
    const place = { ch: channel, n: fitted.misfit };
    return { refusal: tx('这个页面和电脑上的版本对不上，请重新打开它（{ch}，第 {n} 项）', place) };
  }
  if (right === 'ignored') return { ignored: true };
  if (typeof right === 'object') return permAllows(perm, right.ignoredBelow) ? fitted : { ignored: true };
  const needed = call.needed ?? (typeof right === 'function' ? right(...fitted.args) : right);
  if (permAllows(perm, needed)) return fitted;
  const values = { need: permLabel(needed) };
  return { refusal: tx('这台设备的权限不够（要「{need}」）：在电脑上的「设置 → 手机远程」里调整', values) };
}

type AnyRight = DevicePerm | 'never' | 'ignored' | { ignoredBelow: DevicePerm } | ((...args: unknown[]) => DevicePerm);
