import { type DevicePerm, permLabel } from '@lumivane/core/device-rights';
import { tx } from '@lumivane/core/i18n';

const notes: Record<DevicePerm, () => string> = {
  view: () => tx('看书库和对话，什么也改不了'),
  operate: () => tx('还能写书库、让 AI 干活；要确认的操作得在电脑上点'),
  approve: () => tx('还能替你点「允许」，和坐在电脑前差不多'),
};

/** What a device can be allowed, from the least to the most. */
export const permChoices = () =>
  (['view', 'operate', 'approve'] as const).map((value) => ({ value, label: permLabel(value), note: notes[value]() }));
