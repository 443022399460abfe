/*
 * Asks how to go on after a sync that stopped because files are missing or differ on one side. The
 * guard's data picks one of four sets of words, which give the title, the advice, the two button
 * labels and the questions to confirm. A button whose answer has a question opens a dialog first,
 * the other kind answers at once. The answer goes to onResolve as 'restore' or 'delete', and what
 * it does to the files is up to the caller.
 */
import './sync.css';
import type { OtherVersions, SyncGuard } from '@lumivane/core/channels';
import { mt, tx } from '@lumivane/core/i18n';
import { useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog } from '../../kit/controls/index.ts';
import { formatMoment, nameOfFile, nameOfSet } from '../versions/index.ts';
import { formatSyncTime } from './sync-time.ts';

/**
 * Doesn't cut the list, only decides whether 'and others' follows it: with 7 groups it doesn't,
 * with 8 it does.
 */
const MOST_GROUPS = 8;

/**
 * 'restore' keeps this library's files, or brings back missing ones. 'delete' takes the other
 * side's state, or lets the deletion go through.
 */
type Answer = 'restore' | 'delete';

interface SyncGuardNoticeProps {
  /**
   * The total isn't needed for any of the words, so callers may leave it out.
   */
  guard: Omit<SyncGuard, 'total'>;
  /** When the run found it. */
  time: number;
  remoteName: string;
  /** The remote surely keeps what is deleted there. */
  hasTrash?: boolean;
  /**
   * Called once the answer is final, after the confirmation if there is one.
   */
  onResolve: (answer: Answer) => void;
}

/**
 * All that differs between the four cases, so that the component itself needs no knowledge of
 * them.
 */
interface Words {
  title: string;
  advice: string;
  labels: Record<Answer, string>;
  /** Asked before what was chosen happens. An answer without them loses nothing. */
  questions: { restore?: string[]; delete: string[] };
}

/**
 * For the cases where both sides have versions. The labels tell whose files win, as nothing is
 * merely restored or deleted there.
 */
const libraryOrRemote = (remoteName: string): Words['labels'] => ({
  restore: tx('留下这个书库里的'),
  delete: tx('用{remoteName}上的', { remoteName }),
});

const keptAsCopies = () => tx('没选上的版本留作冲突副本，每台设备上都能对比、换回。');

/**
 * For a library with older contents than the remote. Here keeping one's own files is the risky
 * answer, so 'restore' has a question too, and the advice quotes the button labels word for word
 * to match them.
 */
function aboutBackup(
  { n, replaced }: Omit<SyncGuard, 'total'>,
  { cards, since }: OtherVersions,
  remoteName: string,
): Words {
  const labels = libraryOrRemote(remoteName);
  // Both values are surely there, since wordsFor comes here only if they are set. This n counts
  // the replaced files, which lose content, whereas the title's n is the guard's own count and
  // covers deleted ones as well.
  const values = { n: replaced!, since: formatMoment(since!) };
  return {
    title: tx('这个书库是拷来的，或者是恢复的备份：有 {n} 个文件在{remoteName}上后来改过或者删掉了', { remoteName, n }),
    advice: tx('{remoteName}上的是后来的：换了电脑或硬盘，选「{take}」。想要备份里的旧内容，才选「{restore}」。', {
      remoteName,
      take: labels.delete,
      restore: labels.restore,
    }),
    labels,
    questions: {
      restore: [
        cards === replaced
          ? tx('{n} 张卡片会失去 {since} 以后写的内容。', values)
          : tx('{n} 个文件会失去 {since} 以后写的内容。', values),
        keptAsCopies(),
      ],
      delete: [
        tx('这台设备上的 {n} 个文件，换成{remoteName}上后来的样子？', { remoteName, n }),
        tx('换下来的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。'),
      ],
    },
  };
}

/**
 * For differing files without a known time since when they differ, so neither side is called the
 * newer one and both answers are confirmed.
 */
function aboutOtherCopy(n: number, remoteName: string): Words {
  return {
    title: tx('这个书库是别处的副本：有 {n} 个文件和{remoteName}上的不一样', { remoteName, n }),
    advice: keptAsCopies(),
    labels: libraryOrRemote(remoteName),
    questions: {
      restore: [tx('所有设备上的 {n} 个文件，都换成这个书库里的？', { n }), keptAsCopies()],
      delete: [tx('这个书库里的 {n} 个文件，都换成{remoteName}上的？', { remoteName, n }), keptAsCopies()],
    },
  };
}

/**
 * The files are still on this device, and 'delete' would remove them here. Sending them back has
 * no question, so its button acts at once.
 */
function aboutMissingThere(n: number, remoteName: string): Words {
  const restore = tx('把这台设备上的传回{remoteName}', { remoteName });
  return {
    title: tx('{remoteName}上少了 {n} 个文件，这台设备上还有', { remoteName, n }),
    advice: tx('如果不是你在别的设备上删的，多半是那台设备同步出了岔子，选「{restore}」。', { restore }),
    labels: { restore, delete: tx('照删') },
    questions: {
      delete: [
        tx('照{remoteName}删掉这台设备上的 {n} 个文件？', { remoteName, n }),
        tx('删掉的会挪进书库的 .sync/deleted 文件夹，30 天内找得回来。'),
      ],
    },
  };
}

/**
 * The reverse case: 'delete' would remove the files from the remote, so the warning depends on
 * whether that has a trash.
 */
function aboutMissingHere(n: number, remoteName: string, hasTrash: boolean): Words {
  const restore = tx('从{remoteName}取回这台设备', { remoteName });
  return {
    title: tx('这台设备上少了 {n} 个文件，{remoteName}上还有', { remoteName, n }),
    advice: tx('如果不是你在这台设备上删的，选「{restore}」。', { restore }),
    labels: { restore, delete: tx('照删') },
    questions: {
      delete: [
        tx('照这台设备删掉{remoteName}上的 {n} 个文件？', { remoteName, n }),
        hasTrash
          ? tx('{remoteName2}上删掉的进它自己的回收站。', { remoteName2: remoteName })
          : tx('很多 WebDAV 服务器没有回收站，删掉就找不回来了。'),
      ],
    },
  };
}

/**
 * The order matters: replaced files decide before the side does, and the backup's words need a
 * time as well. With 3 replaced and no time it is another copy, whatever the side. Otherwise
 * 'where' names the side that still has the files and would lose them, so 'local' means that they
 * are missing on the remote.
 */
function wordsFor(guard: SyncGuardNoticeProps['guard'], remoteName: string, hasTrash: boolean): Words {
  const { where, n, replaced, versions } = guard;
  if (replaced && versions?.since) return aboutBackup(guard, versions, remoteName);
  if (replaced) return aboutOtherCopy(n, remoteName);
  return where === 'local' ? aboutMissingThere(n, remoteName) : aboutMissingHere(n, remoteName, hasTrash);
}

/** Some of the files that both sides have, with the time of either version. */
function Versions({ files, more, remoteName }: { files: OtherVersions['files']; more: number; remoteName: string }) {
  // Until there is a vault, the bare path stands in for the file's name.
  const vault = useAppStore((app) => app.vault);
  // The cards may still be being read.
  useAppStore((app) => app.rev);
  // A version without a time on the remote shows a question mark. The last line gives the rest,
  // not the whole: with 12 replaced files and 5 listed it says 7.
  return (
    <ul>
      {files.map(({ path, here, there }) => (
        <li key={path}>
          {tx('{name}：这里的是 {here}，{remoteName}上的是 {there}', {
            name: vault ? nameOfFile(vault, path) : path,
            here: formatMoment(here),
            there: there ? formatMoment(there) : '?',
            remoteName,
          })}
        </li>
      ))}
      {more > 0 && <li>{tx('还有 {v0} 项', { v0: more })}</li>}
    </ul>
  );
}

/** Asks what to do about files that are missing or differ on one side. Nothing happens until a button is pressed. */
export function SyncGuardNotice({ guard, time, remoteName, hasTrash = true, onResolve }: SyncGuardNoticeProps) {
  // The answer that waits for its confirmation, or undefined while no dialog is open.
  const [asking, setAsking] = useState<Answer>();
  const { title, advice, labels, questions } = wordsFor(guard, remoteName, hasTrash);
  const vault = useAppStore((app) => app.vault);
  const sets = guard.groups
    .map(({ name, n }) => tx('「{name}」{n} 个', { name: vault ? nameOfSet(vault, name) : name, n }))
    .join(tx('、'));
  const found = tx('{time} 同步时发现的，同步先停下了，两边的文件都没动。涉及：{sets}{v2}。', {
    time: formatSyncTime(time),
    sets,
    v2: guard.groups.length >= MOST_GROUPS ? tx(' 等') : '',
  });
  // Empty for guards without versions, so the list is left out and the count of replaced files
  // isn't needed.
  const files = guard.versions?.files ?? [];
  return (
    <div className="sync-guard" role="alert">
      <strong>{title}</strong>
      <p>
        {found}
        {mt('', ' ')}
        {advice}
      </p>
      {files.length > 0 && <Versions files={files} more={guard.replaced! - files.length} remoteName={remoteName} />}
      <div className="sync-guard-actions">
        {(['restore', 'delete'] as const).map((answer) => (
          <button
            key={answer}
            type="button"
            className={questions[answer] ? 'btn s' : 'btn p'}
            onClick={() => (questions[answer] ? setAsking(answer) : onResolve(answer))}
          >
            {labels[answer]}
          </button>
        ))}
      </div>
      {asking && (
        <ConfirmDialog
          title={labels[asking]}
          message={questions[asking]!.join('\n')}
          ok={labels[asking]}
          danger
          onDone={(confirmed) => {
            // The dialog closes whether or not it was confirmed. The answer passed on is still the
            // chosen one, since the new state only shows in the next render.
            setAsking(undefined);
            if (confirmed) onResolve(asking);
          }}
        />
      )}
    </div>
  );
}
