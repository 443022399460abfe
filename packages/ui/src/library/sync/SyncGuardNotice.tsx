import './sync.css';
import { mt, tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { formatSyncTime } from './sync-time.ts';

/** Why a sync run stopped: many files that are gone on one side, or any that are older here, would have been lost. */
export interface SyncGuard {
  /** The side that still has them, seen from this device. */
  where: 'local' | 'remote';
  n: number;
  /** The sets concerned, up to 8. */
  groups: { name: string; n: number }[];
  /** Of a copied library or restored backup: how many of them the remote has in a later version. */
  replaced?: number;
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

interface Words {
  title: string;
  restore: string;
  take: string;
  advice: string;
  /** Asked before what was chosen with `take` happens. */
  question: string[];
}

function aboutBackup(n: number, remoteName: string): Words {
  const restore = tx('留下这个书库里的');
  const take = tx('用{remoteName}上的', { remoteName });
  return {
    title: tx('这个书库是拷来的，或者是恢复的备份：有 {n} 个文件在{remoteName}上后来改过或者删掉了', { remoteName, n }),
    restore,
    take,
    advice: tx('想找回备份里的内容，选「{restore}」；只是换了台电脑，选「{take}」。', { restore, take }),
    question: [
      tx('这台设备上的 {n} 个文件，换成{remoteName}上后来的样子？', { remoteName, n }),
      tx('换下来的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。'),
    ],
  };
}

function aboutMissingThere(n: number, remoteName: string): Words {
  const restore = tx('把这台设备上的传回{remoteName}', { remoteName });
  return {
    title: tx('{remoteName}上少了 {n} 个文件，这台设备上还有', { remoteName, n }),
    restore,
    take: tx('照删'),
    advice: tx('如果不是你在别的设备上删的，多半是那台设备同步出了岔子，选「{restore}」。', { restore }),
    question: [
      tx('照{remoteName}删掉这台设备上的 {n} 个文件？', { remoteName, n }),
      tx('删掉的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。'),
    ],
  };
}

function aboutMissingHere(n: number, remoteName: string, hasTrash: boolean): Words {
  const restore = tx('从{remoteName}取回这台设备', { remoteName });
  return {
    title: tx('这台设备上少了 {n} 个文件，{remoteName}上还有', { remoteName, n }),
    restore,
    take: tx('照删'),
    advice: tx('如果不是你在这台设备上删的，选「{restore}」。', { restore }),
    question: [
      tx('照这台设备删掉{remoteName}上的 {n} 个文件？', { remoteName, n }),
      hasTrash
        ? tx('{remoteName2}上删掉的进它自己的回收站。', { remoteName2: remoteName })
        : tx('很多 WebDAV 服务器没有回收站，删掉就找不回来了。'),
    ],
  };
}

function wordsFor({ where, n, replaced }: SyncGuard, remoteName: string, hasTrash: boolean): Words {
  if (replaced) return aboutBackup(n, remoteName);
  return where === 'local' ? aboutMissingThere(n, remoteName) : aboutMissingHere(n, remoteName, hasTrash);
}

/** Asks what to do about files that are missing or older on one side. Nothing happens until a button is pressed. */
export function SyncGuardNotice({ guard, time, remoteName, hasTrash = true, onResolve }: SyncGuardNoticeProps) {
  const [asking, setAsking] = useState(false);
  const { title, restore, take, advice, question } = wordsFor(guard, remoteName, hasTrash);
  const sets = guard.groups.map((group) => tx('「{name}」{n} 个', { name: group.name, n: group.n })).join(tx('、'));
  const found = tx('{time} 同步时发现的，同步先停下了，两边的文件都没动。涉及：{sets}{v2}。', {
    time: formatSyncTime(time),
    sets,
    v2: guard.groups.length >= MOST_GROUPS ? tx(' 等') : '',
  });
  return (
    <div className="sync-guard" role="alert">
      <strong>{title}</strong>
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
          {take}
        </button>
      </div>
      {asking && (
        <ConfirmDialog
          title={take}
          message={question.join('\n')}
          ok={take}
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
