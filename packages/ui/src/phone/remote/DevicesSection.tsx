/*
 * Shows each paired device with its state, its permission and buttons to rename or remove it. The
 * buttons only store the device in `naming` or `leaving`, which opens a dialog, and the request
 * goes out once that dialog is answered. Requests pass through `change`, which puts the status
 * they answer with in place of the old one, so the list is drawn again from `status` and not from
 * local edits.
 */
import type { RemoteDevice, RemoteStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { ConfirmDialog, PickerRow, PromptDialog, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { formatSyncTime } from '../../library/sync/index.ts';
import { permChoices } from './perm-choices.ts';
import type { RemoteView } from './use-remote.ts';

/**
 * The first match wins, so the order ranks the states: a device that is both expired and online
 * reads as expired, and `live` comes before plain `online`. The time of the last connection is
 * left for a device to which none of the others applies.
 */
function stateOf({ online, expired, needsRepair, lastSeen, live }: RemoteDevice): string {
  if (expired) return tx('30 天没用，已过期：要重新配对');
  if (needsRepair) return tx('旧的配对方式：请移除后重新配对');
  if (live) return tx('正连着，正在手写');
  return online ? tx('正连着') : tx('上次连接：{time}', { time: formatSyncTime(lastSeen) });
}

/** What each paired device may do, and its end. */
export function DevicesSection({ remote, status, change }: RemoteView & { status: RemoteStatus }) {
  // Holds the device as it was when clicked, so a newer status doesn't change the name in an open
  // dialog.
  const [leaving, setLeaving] = useState<RemoteDevice>();
  const [naming, setNaming] = useState<RemoteDevice>();
  return (
    <>
      {status.devices.map((device) => (
        <Section key={device.id} title={device.name}>
          <Row label={stateOf(device)} note={tx('配对时间：{time}', { time: formatSyncTime(device.created) })}>
            <span className="remote-buttons">
              <button type="button" className="btn s" onClick={() => setNaming(device)}>
                {tx('重命名…')}
              </button>
              <button type="button" className="btn s" onClick={() => setLeaving(device)}>
                {tx('移除')}
              </button>
            </span>
          </Row>
          <PickerRow
            label={tx('权限')}
            value={device.perm}
            options={permChoices()}
            onChange={(perm) => change(remote.setPerm(device.id, perm))}
          />
          {device.perm === 'approve' && (
            <SwitchRow
              label={tx('批 Corvash 工具')}
              note={tx('外部编程工具要读写文件、运行只读命令时，可以在这台设备上允许')}
              checked={device.kvrApprove}
              onChange={(on) => change(remote.setKvrApprove(device.id, on))}
            />
          )}
        </Section>
      ))}
      {naming && (
        <PromptDialog
          title={tx('给「{name}」换个名字', { name: naming.name })}
          initial={naming.name}
          ok={tx('保存')}
          onDone={(name) => {
            // The dialog closes on every answer, and an empty or missing name then sends nothing.
            // `naming` can still be read on the next line, since the setter only affects the next
            // render.
            setNaming(undefined);
            if (name) change(remote.rename(naming.id, name));
          }}
        />
      )}
      {leaving && (
        <ConfirmDialog
          title={tx('移除「{name}」？', { name: leaving.name })}
          message={tx('它会马上断开，再要用得重新配对。')}
          ok={tx('移除')}
          danger
          onDone={(ok) => {
            setLeaving(undefined);
            if (ok) change(remote.revoke(leaving.id));
          }}
        />
      )}
    </>
  );
}
