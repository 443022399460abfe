import { tx } from '@lumivane/core/i18n';
import type { ReactNode } from 'react';
import { useMayDo } from '../frame/app/index.ts';

/** Says on a device that may not approve why settings are greyed there. */
export const ApproversNote = () =>
  useMayDo('approve') ? null : (
    <p className="chat-note">{tx('这台设备不能改 Bot 的设置：请在电脑上改，或者用「能审批」的设备。')}</p>
  );

/** Settings that widen what bots may do. */
export const ApproversOnly = ({ children }: { children: ReactNode }) => (
  <fieldset style={{ display: 'contents' }} disabled={!useMayDo('approve')}>
    {children}
  </fieldset>
);
