/*
 * Shows the state of syncing as rows: a headline with a button to start or stop, what the last run
 * did, the guard's question if that run was halted, and the conflicts. All of it is derived from
 * the status passed in, with no state kept here. Both the button and the guard's answer go through
 * the same run function, the answer being handed to sync.now as its resolve.
 */
import type { SyncProgress, SyncResolve, SyncRun, SyncStatus } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { Vault } from '@lumivane/core/library';
import { useAppStore } from '../../frame/app/index.ts';
import { Row } from '../../kit/controls/index.ts';
import { ConflictCopies } from '../versions/index.ts';
import { CLOUD_NAMES, type Sync } from './connections.tsx';
import { nameOfPath, syncErrorText } from './names.ts';
import { SyncGuardNotice } from './SyncGuardNotice.tsx';
import { formatSyncTime } from './sync-time.ts';

const MOST_CONFLICTS = 20;

function progressText({ phase, done, total }: SyncProgress): string {
  // A scan shows no total, and leaves out the count too while it is still 0.
  if (phase === 'scan') return done > 0 ? tx('正在查看两边的文件… {done}', { done }) : tx('正在查看两边的文件…');
  if (phase === 'compare') return tx('正在比较… {done} / {total}', { done, total });
  if (phase === 'delete') return tx('正在删除… {done} / {total}', { done, total });
  // Any phase not named above is told as a transfer.
  return tx('正在传输… {done} / {total}', { done, total });
}

function Outcome({ last: { ok, error, uploaded, downloaded, deleted } }: { last: SyncRun }) {
  // The cards may still be being read.
  useAppStore((app) => app.rev);
  // A failed run shows only its error, even if it had moved some files before.
  if (!ok) return <Failure text={syncErrorText(error)} />;
  if (uploaded + downloaded + deleted === 0) return tx('两边一样');
  return tx('上传 {uploaded}，下载 {downloaded}，删除 {deleted}', { uploaded, downloaded, deleted });
}

const Failure = ({ text }: { text: string }) => (
  <span className="sync-bad" role="alert">
    {text}
  </span>
);

/**
 * Progress comes before the last run, so an old result never stands as the headline of a run that
 * is under way. A failed run is still told with its time.
 */
function headline({ progress, last }: SyncStatus): string {
  if (progress) return progressText(progress);
  if (!last) return tx('还没有同步过');
  const time = formatSyncTime(last.time);
  return last.ok ? tx('上次同步：{time}', { time }) : tx('{time} 没能同步完', { time });
}

/** What became of a file or collection, with the names that people know in place of its path. */
function withNames(vault: Vault | null, line: string): string {
  // The last separator counts, so one within a file name stays part of the path: 'a — b.md — x' is
  // split into 'a — b.md' and ' — x'.
  const end = line.lastIndexOf(' — ');
  return nameOfPath(vault, line.slice(0, end)) + line.slice(end);
}

function Conflicts({ lines }: { lines: readonly string[] }) {
  const vault = useAppStore((app) => app.vault);
  // The cards may still be being read.
  useAppStore((app) => app.rev);
  // Of 23 conflicts, 20 are listed, and the closing line gives the whole number, 23, not the 3
  // left out.
  return (
    <ul className="sync-conflicts">
      {lines.slice(0, MOST_CONFLICTS).map((line) => (
        <li key={line}>{withNames(vault, line)}</li>
      ))}
      {lines.length > MOST_CONFLICTS && <li>{tx('…一共 {n} 个', { n: lines.length })}</li>}
    </ul>
  );
}

/** The run that is under way or was the last, with the guard's question and the conflicts. */
export function RunRows({ sync, status, onError }: { sync: Sync; status: SyncStatus; onError(error: unknown): void }) {
  const { provider, running, progress, last, conflictCount } = status;
  // Hidden during a run, so that the question can't be answered a second time while its answer is
  // carried out.
  const guard = !running && last?.guard;
  // These belong to the last run, while conflictCount comes from the status itself, so either can
  // be there without the other.
  const conflicts = last?.conflicts ?? [];

  // Without an argument this is a plain sync. The time compared below is that of the run shown
  // when the button was pressed: if the status still has the same one, no newer run was stored
  // that could show the error in its row, and onError has to tell it.
  async function run(resolve?: SyncResolve): Promise<void> {
    try {
      await sync.now({ resolve });
    } catch (error) {
      // A run's own failure shows in its row, unless even that could not be stored.
      if ((await sync.status().catch(() => null))?.last?.time === last?.time) onError(error);
    }
  }

  // While the total is 0, max and value are left out, which makes the browser show a bar without a
  // definite position. With 3 of 10 done they are 10 and 3.
  const bar = progress && (
    <progress className="sync-progress" {...(progress.total > 0 && { max: progress.total, value: progress.done })} />
  );
  // The note is the bar if there is one, else the outcome of the last run. With a guard it stays
  // empty, as the notice below explains what happened.
  return (
    <>
      <Row label={headline(status)} note={bar || (last && !guard && <Outcome last={last} />)}>
        {running ? (
          <button type="button" className="btn s" onClick={() => sync.cancel().catch(onError)}>
            {tx('停止')}
          </button>
        ) : (
          <button type="button" className="btn s" onClick={() => run()}>
            {tx('立即同步')}
          </button>
        )}
      </Row>
      {guard && (
        <SyncGuardNotice
          guard={guard}
          time={last.time}
          remoteName={provider === 'webdav' ? tx('网盘') : CLOUD_NAMES[provider]}
          hasTrash={provider !== 'webdav'}
          onResolve={run}
        />
      )}
      {conflictCount > 0 && (
        <Row
          label={tx('冲突副本：{n} 个', { n: conflictCount })}
          note={tx('两边改了同一处时，没留下的那个版本在这里。看过之后可以删掉。')}
        >
          <button type="button" className="btn s" onClick={() => sync.revealConflicts().catch(onError)}>
            {tx('打开冲突文件夹')}
          </button>
        </Row>
      )}
      {conflictCount > 0 && <ConflictCopies count={conflictCount} onError={onError} />}
      {conflicts.length > 0 && <Conflicts lines={conflicts} />}
    </>
  );
}
