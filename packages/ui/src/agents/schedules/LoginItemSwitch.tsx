/*
 * Lets the user turn background start at login on or off; it stays hidden where there is no login
 * item, and while its state is unread or could not be read.
 */
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { SwitchRow } from '../../kit/controls/index.ts';
import { attempt } from '../composer/index.ts';
import { useSchedules } from './platform.ts';

export function LoginItemSwitch() {
  const loginItem = useSchedules()?.loginItem;
  const [on, setOn] = useState<boolean>();
  useEffect(() => void loginItem?.get().then(setOn, () => {}), [loginItem]);
  if (!loginItem || on === undefined) return null;
  const change = async (wanted: boolean) => {
    // Moves at once, and goes back if the change does not succeed.
    setOn(wanted);
    if (!(await attempt(() => loginItem.set(wanted)))) setOn(!wanted);
  };
  return (
    <div className="login-item" title={tx('关掉窗口后照样在后台按时跑；开机时不弹窗口')}>
      <SwitchRow label={tx('开机时在后台启动')} checked={on} onChange={change} />
    </div>
  );
}
