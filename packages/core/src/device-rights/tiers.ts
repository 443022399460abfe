import { tx } from '../i18n/index.ts';

/** What a paired device may do; each tier includes those before it. */
export type DevicePerm = 'view' | 'operate' | 'approve';

const TIERS: readonly unknown[] = ['view', 'operate', 'approve'] satisfies DevicePerm[];

/** The tier of devices that were paired before there were tiers: they could approve already. */
export const DEFAULT_DEVICE_PERM: DevicePerm = 'approve';

export const isDevicePerm = (value: unknown): value is DevicePerm => TIERS.includes(value);

/** Whether a device of tier `has` may do what needs `need`. */
export const permAllows = (has: DevicePerm, need: DevicePerm): boolean => TIERS.indexOf(has) >= TIERS.indexOf(need);

export function permLabel(perm: DevicePerm): string {
  if (perm === 'view') return tx('只能看');
  return perm === 'operate' ? tx('能操作') : tx('能审批');
}
