import './sync.css';
import { mt, tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { formatSyncTime } from './sync-time.ts';

/** Why a sync run stopped: many files that are gone on one side would have been deleted on the other. */
export interface SyncGuard {
  /** The side that still has them, seen from this device. */
  where: 'local' | 'remote';
  n: number;
  /** The sets concerned, up to 8. */
  groups: { name: string; n: number }[];
}

const MOST_GROUPS = 8;

interface SyncGuardNoticeProps {
  guard: SyncGuard;
  /** When the run found it. */
  time: number;
  remoteName: string;
  /** The remote surely keeps what is deleted there. */
  hasTrash?: boolean;
  onResolve: (answer: 'restore' | 'delete') => void;
}

/** Asks what to do about files that are missing on one side. Nothing happens until a button is pressed. */
export function SyncGuardNotice({ guard, time, remoteName, hasTrash = true, onResolve }: SyncGuardNoticeProps) {
  const [asking, setAsking] = useState(false);
  const { n } = guard;
  const here = guard.where === 'local';
  const sets = guard.groups
    .map((group) => tx('「{name}」{n} 个', { name: group.name, n: group.n }))
    .join(mt('、', ', '));
  const found = tx('{time} 同步时发现的，同步先停下了，两边的文件都没动。涉及：{sets}{v2}。', {
    time: formatSyncTime(time),
    sets,
    v2: guard.groups.length >= MOST_GROUPS ? tx(' 等') : '',
  });
  const restore = here
    ? tx('把这台设备上的传回{remoteName}', { remoteName })
    : tx('从{remoteName}取回这台设备', { remoteName });
  const advice = here
    ? tx('如果不是你在别的设备上删的，多半是那台设备同步出了岔子，选「{restore}」。', { restore })
    : tx('如果不是你在这台设备上删的，选「{restore}」。', { restore });
  const question = here
    ? [
        tx('照{remoteName}删掉这台设备上的 {n} 个文件？', { remoteName, n }),
        tx('删掉的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。'),
      ]
    : [
        tx('照这台设备删掉{remoteName}上的 {n} 个文件？', { remoteName, n }),
        hasTrash
          ? tx('{remoteName2}上删掉的进它自己的回收站。', { remoteName2: remoteName })
          : tx('很多 WebDAV 服务器没有回收站，删掉就找不回来了。'),
      ];

  return (
    <div className="sync-guard" role="alert">
      <strong>
        {here
          ? tx('{remoteName}上少了 {n} 个文件，这台设备上还有', { remoteName, n })
          : tx('这台设备上少了 {n} 个文件，{remoteName}上还有', { remoteName, n })}
      </strong>
      <p>
        {found}
        {mt('', ' ')}
        {advice}
      </p>
      <div className="sync-guard-actions">
        <button type="button" className="btn p" onClick={() => onResolve('restore')}>
          {restore}
        </button>
        <button type="button" className="btn s" onClick={() => setAsking(true)}>
          {tx('照删')}
        </button>
      </div>
      {asking && (
        <ConfirmDialog
          title={tx('照删')}
          message={question.join('\n')}
          ok={tx('照删')}
          danger
          onDone={(confirmed) => {
            setAsking(false);
            if (confirmed) onResolve('delete');
          }}
        />
      )}
    </div>
  );
}
