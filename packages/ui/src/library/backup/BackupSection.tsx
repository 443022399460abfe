/*
 * Shows the backup settings and lets the user change them, start or cancel a backup, and find the
 * last one. The component keeps no settings of its own: it draws the status that the platform
 * reports. That status is read on mounting, after each change the platform announces and after
 * each successful request from a control. Until a folder is set, only the row for choosing the
 * place is shown.
 */
import type { BackupStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';
import { PickerRow, Row, Section, SwitchRow } from '../../kit/controls/index.ts';
import { formatSyncTime } from '../sync/index.ts';

const MOST_NAMED = 5;

/** The usual choices, with the stored one if it is none of them. */
const choices = (usual: number[], stored: number, label: (value: number) => string) =>
  [...new Set([...usual, stored])]
    .sort((a, b) => a - b)
    .map((value) => ({ value: String(value), label: label(value) }));

/**
 * A day and a week have words of their own; other values are told in hours, so 12 reads as every
 * 12 hours and 48 as every 48.
 */
function interval(hours: number): string {
  if (hours === 24) return tx('每天');
  return hours === 168 ? tx('每周') : tx('每隔 {n} 小时', { n: hours });
}

function summary({ running, progress, last, count }: BackupStatus): string {
  // `progress` is a fraction: 0.567 shows as 56%. Rounding down keeps 100% from showing before the
  // work is complete.
  if (running) return tx('正在备份… {percent}%', { percent: Math.floor(progress * 100) });
  if (!last) return tx('还没有备份');
  return tx('上次备份：{time}，{size}（共 {count} 份）', {
    time: formatSyncTime(last.time),
    size: sizeText(last.size),
    count,
  });
}

/** Where the library's archives go, how often, and how the last one went. */
export default function BackupSection() {
  const backup = useAppStore((app) => app.platform?.backup);
  const showToast = useAppStore((app) => app.showToast);
  const [status, setStatus] = useState<BackupStatus>();
  useEffect(() => {
    const read = () => void backup?.status().then(setStatus, (error) => showToast(cleanErrorText(error)));
    read();
    // What `onChanged` returns becomes the cleanup of the effect, so it has to be the function
    // that ends the subscription.
    return backup?.onChanged(read);
  }, [backup, showToast]);
  // If the first read fails, the section stays empty until an announced change leads to another
  // read.
  if (!backup || !status) return null;

  // The status is read again after the request, so the controls show what is stored and not what
  // was clicked. If the request fails, a toast tells why and the status stays as it was.
  const ask = (request: Promise<unknown>) =>
    void request.then(() => backup.status()).then(setStatus, (error) => showToast(cleanErrorText(error)));
  const { dir, folder, enabled, everyHours, keep, running, last, lastError, lacking } = status;
  // Hidden during a backup, since it speaks of the one before.
  const failure = lastError && !running && (
    <span style={{ color: 'var(--bad)' }} role="alert">
      {tx('上次没能备份：{reason}', { reason: cleanErrorText(lastError) })}
    </span>
  );
  // Shown only if there is no `failure`, which comes first in the note below. With seven
  // unreadable files, five are named and an ellipsis follows.
  const gaps = lacking.length > 0 && !running && (
    <span className="folder-path" style={{ color: 'var(--bad)' }} role="alert">
      {tx('这份备份少了 {n} 个读不了的文件：{names}。之前完整的备份都还留着。', {
        n: lacking.length,
        names: lacking.slice(0, MOST_NAMED).join(tx('、')) + (lacking.length > MOST_NAMED ? '…' : ''),
      })}
    </span>
  );
  return (
    <Section
      title={tx('书库备份')}
      note={tx('书库备份会放在这里的「lumivane 书库备份」文件夹里。建议选 iCloud 云盘或移动硬盘。')}
    >
      <Row label={tx('备份位置')} note={<span className="folder-path">{folder ?? tx('还没有选备份位置')}</span>}>
        <button type="button" className="btn s" disabled={running} onClick={() => ask(backup.choose())}>
          {tx('选择备份位置')}
        </button>
      </Row>
      {dir && (
        <>
          <SwitchRow label={tx('自动备份')} checked={enabled} onChange={(on) => ask(backup.set({ enabled: on }))} />
          <PickerRow
            label={tx('备份间隔')}
            value={String(everyHours)}
            options={choices([6, 12, 24, 168], everyHours, interval)}
            disabled={!enabled}
            onChange={(hours) => ask(backup.set({ everyHours: Number(hours) }))}
          />
          <PickerRow
            label={tx('保留的份数')}
            value={String(keep)}
            options={choices([3, 5, 10, 30], keep, String)}
            onChange={(count) => ask(backup.set({ keep: Number(count) }))}
          />
          <Row
            label={summary(status)}
            note={failure || gaps || tx('要恢复，把 zip 解压，再在「书库」里选那个文件夹。')}
          >
            {last && !running && (
              <button type="button" className="btn s" onClick={() => ask(backup.reveal())}>
                {tx('在文件夹里显示')}
              </button>
            )}
            <button type="button" className="btn s" onClick={() => ask(running ? backup.cancel() : backup.now())}>
              {running ? tx('取消') : tx('立即备份')}
            </button>
          </Row>
        </>
      )}
    </Section>
  );
}
