import { tx } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';
import { useMayDo } from '../device-right.ts';

/** Says on a device that may not approve why settings are greyed there. */
export const ApproversNote = () =>
  useMayDo('approve') ? null : (
    <p className="chat-note">{tx('这台设备不能改这些设置：请在电脑上改，或者用「能审批」的设备。')}</p>
  );

/** Settings that only a device with the right to approve may change. */
export const ApproversOnly = ({ children }: { children: ReactNode }) => (
  <fieldset style={{ display: 'contents' }} disabled={!useMayDo('approve')}>
    {children}
  </fieldset>
);
