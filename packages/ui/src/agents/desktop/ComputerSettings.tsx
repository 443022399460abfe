/*
 * Draws the settings for agents that operate the computer, from one status object that the desktop
 * bridge supplies. The status arrives from a first request, from later change events and as the
 * answer to each action. Actions here and in the child sections go through `take`, so they share
 * one busy flag and one way of reporting failure. The platform in the status decides which
 * sections follow the general one.
 */
import type { DesktopPermission, DesktopRequests, DesktopStatus, PermState } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { DisplayDriver } from './DisplayDriver.tsx';
import { WorkScreenSettings } from './WorkScreenSettings.tsx';

/**
 * Functions, so that `tx` runs when a row is drawn and not once at module load. The Record type
 * makes the compiler ask for a text when a state is added.
 */
const STATES: Record<PermState, () => string> = {
  granted: () => tx('已允许'),
  denied: () => tx('没有允许'),
  not_required: () => tx('不需要'),
  unknown: () => tx('不清楚'),
};

/**
 * An unclear state counts as missing, so the user still gets the button. `undefined` and
 * 'not_required' don't.
 */
const isMissing = (state: PermState | undefined) => state === 'denied' || state === 'unknown';

interface PermissionsProps {
  status: DesktopStatus;
  ask(kind: DesktopPermission): void;
  busy: boolean;
}

/** What macOS must allow before anything can be read or pressed. */
function Permissions({ status: { permissions, screenLive }, ask, busy }: PermissionsProps) {
  // A status may carry no permissions at all; then there is no section.
  if (!permissions) return null;
  const { accessibility, screenRecording } = permissions;
  // `screenLive` is left out: if it alone is denied, its row appears, but without the hint and the
  // request buttons.
  const missing = isMissing(accessibility) || isMissing(screenRecording);
  const row = (label: string, state: PermState, kind: DesktopPermission) => (
    <Row label={label} note={STATES[state]()}>
      {isMissing(state) && (
        <button type="button" className="btn s" disabled={busy} onClick={() => ask(kind)}>
          {tx('打开系统设置')}
        </button>
      )}
    </Row>
  );
  return (
    <Section
      title={tx('系统权限')}
      note={missing && tx('系统的列表里没有 Lumivane Computer 的话，点「显示文件」，把它拖进去。')}
    >
      {row(tx('辅助功能'), accessibility, 'accessibility')}
      {row(tx('录屏'), screenRecording, 'screen')}
      {screenLive === 'denied' && row(tx('工作屏画面的录屏'), screenLive, 'screen-live')}
      {missing && (
        <Row label={tx('请求权限')}>
          <button type="button" className="btn s" disabled={busy} onClick={() => ask('reveal')}>
            {tx('显示文件')}
          </button>
          <button type="button" className="btn s primary" disabled={busy} onClick={() => ask('request')}>
            {tx('请求')}
          </button>
        </Row>
      )}
    </Section>
  );
}

/** Whether agents may operate other programs, and what keeps them from it. */
export default function ComputerSettings() {
  const desktop = useAppStore((app) => app.platform?.desktop);
  const [status, setStatus] = useState<DesktopStatus>();
  const [busy, setBusy] = useState(false);

  useEffect(() => {
    // Without a desktop bridge there is nothing to subscribe to and the page stays empty.
    if (!desktop) return undefined;
    desktop.status().then(setStatus, (error) => useAppStore.getState().showToast(error.message));
    // What `onChange` returns is the effect's cleanup, so it has to be the function that ends the
    // subscription.
    return desktop.onChange(setStatus);
  }, [desktop]);
  // Stands below the hooks, which must run in the same order on each render.
  if (!desktop || !status) return null;

  // Replaces the status with the one that an action answers with. A rejected answer becomes a
  // toast and leaves the old status on show, which is why callers can drop the promise with
  // `void`. `finally` frees the buttons either way.
  const take = async (answer: Promise<DesktopStatus>) => {
    setBusy(true);
    try {
      setStatus(await answer);
    } catch (error) {
      useAppStore.getState().showToast((error as Error).message);
    } finally {
      setBusy(false);
    }
  };
  // Takes just the settings that change, such as `{ cursor: false }`.
  const save = (change: Parameters<DesktopRequests['desktop:set']>[0]) => void take(desktop.set(change));
  const { settings, available, error, health, version, platform } = status;
  // Only a failed health check supplies a message and stale apps. Without one, or when it has no
  // message, `problem` falls back to `error`, and `stale` to an empty list.
  const { message: problem = error, stale = [] } = health?.ok === false ? health : {};
  // A problem outranks `available`: with both present, the row shows the problem.
  const state = problem ?? (available ? tx('可以用') : tx('不能用'));
  return (
    <>
      <Section
        note={tx(
          '智能体第一次碰一个应用时会先问你；发送、删除、付款每次都问。密码、验证码和卡号只能你自己填，管密码的应用它碰不了。',
        )}
      >
        <SwitchRow
          label={tx('让 Zarize 和 Bot 操作电脑')}
          checked={settings.enabled}
          onChange={(enabled) => save({ enabled })}
        />
        <SwitchRow
          label={tx('显示 agent 光标')}
          checked={settings.cursor}
          disabled={!settings.enabled}
          onChange={(cursor) => save({ cursor })}
        />
        <Row label={tx('状态')} note={[state, version && `agent-desktop ${version}`].filter(Boolean).join(' · ')}>
          <button type="button" className="btn s" disabled={busy} onClick={() => void take(desktop.health())}>
            {tx('检查')}
          </button>
        </Row>
        {stale.length > 0 && (
          <Row
            label={tx('残留的应用记录')}
            note={tx('{apps}：重启电脑，或者等几分钟再检查', { apps: stale.join(tx('、')) })}
          />
        )}
      </Section>
      {platform !== 'other' && <WorkScreenSettings status={status} busy={busy} take={take} save={save} />}
      {platform === 'windows' && <DisplayDriver status={status} busy={busy} take={take} />}
      {platform === 'mac' && (
        <Permissions status={status} busy={busy} ask={(kind) => void take(desktop.permission(kind))} />
      )}
    </>
  );
}
