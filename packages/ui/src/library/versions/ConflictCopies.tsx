/*
 * Lists the files that have a conflicting copy and lets the user settle them singly or together.
 * `ConflictCopies` fetches its list with `listCopies`, while `CopiesNotice` takes the one the
 * vault holds and opens it in a dialog; both hand it to `CopyRows`. A row opens `VersionsDialog`
 * for one copy, and `AllVersions` runs `keepAll` over the whole list once the user has confirmed.
 */
import { tx } from '@lumivane/core/i18n';
import type { FileCopy, Vault } from '@lumivane/core/library';
import { Files } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { ConfirmDialog, Modal, Row } from '../../kit/controls/index.ts';
import { keepAll } from './settle.ts';
import { listCopies } from './sync-copies.ts';
import { nameOfFile, nameOfSet } from './texts.ts';
import { VersionsDialog } from './VersionsDialog.tsx';

/**
 * Limits the rows but not `AllVersions`: of 23 copies 20 get a row, a last row says that 3 more
 * exist, and the buttons for all settle 23.
 */
const MOST = 20;

type Which = Parameters<typeof keepAll>[0];

/** Settles all copies alike, after a question. */
function AllVersions({ vault, copies }: { vault: Vault; copies: readonly FileCopy[] }) {
  const [asking, setAsking] = useState<Which>();
  const [progress, setProgress] = useState<{ value: number; max: number }>();
  // A ref and not state: `onDone` belongs to the render in which the run began and would go on
  // seeing that render's state, while a ref gives it the present value.
  const isStopped = useRef(false);
  const labels = { present: tx('全部留现在的版本'), other: tx('全部换成另一个版本') };
  const n = copies.length;

  async function keep(which: Which): Promise<void> {
    // Without this reset, a run after a stopped one would be told to stop at its first report.
    isStopped.current = false;
    // Moves the bar and answers whether to go on: false once the stop button was pressed. `n` is
    // the count from the start of the run, so the bar's maximum holds even if the list shrinks
    // meanwhile.
    const onDone = (count: number) => {
      setProgress({ value: count, max: n });
      return !isStopped.current;
    };
    // The error is caught here so that the line below still runs and the buttons come back after a
    // failure.
    await keepAll(which, vault, copies, onDone).catch((error) =>
      useAppStore.getState().showToast(cleanErrorText(error)),
    );
    setProgress(undefined);
  }

  if (progress)
    return (
      <Row label={<progress className="copies-progress" {...progress} />}>
        <button
          type="button"
          className="btn s"
          onClick={() => {
            isStopped.current = true;
          }}
        >
          {tx('停止')}
        </button>
      </Row>
    );
  return (
    <div className="copies-all">
      {(['present', 'other'] as const).map((which) => (
        <button key={which} type="button" className="btn s" onClick={() => setAsking(which)}>
          {labels[which]}
        </button>
      ))}
      {asking && (
        <ConfirmDialog
          title={labels[asking]}
          message={[
            asking === 'present'
              ? tx('{n} 个冲突副本都收起来，文件留现在的样子？', { n })
              : tx('{n} 个冲突副本都换到文件的位置上？同步的每台设备上都会换。', { n }),
            tx('换下来的版本在「设置 → 书库 → 回收库」里。'),
          ].join('\n')}
          ok={labels[asking]}
          onDone={(confirmed) => {
            // Closes the question first; `asking` in this closure still holds the choice that was
            // confirmed.
            setAsking(undefined);
            if (confirmed) void keep(asking);
          }}
        />
      )}
    </div>
  );
}

/** Each copy with the way to both versions. */
function CopyRows({ copies }: { copies: readonly FileCopy[] }) {
  const vault = useAppStore((app) => app.vault);
  const [shown, setShown] = useState<FileCopy>();
  if (!vault) return null;
  return (
    <>
      {copies.length > 1 && <AllVersions vault={vault} copies={copies} />}
      {copies.slice(0, MOST).map((copy) => (
        <Row key={copy.path} label={nameOfFile(vault, copy.of)} note={nameOfSet(vault, copy.of)}>
          <button type="button" className="btn s" onClick={() => setShown(copy)}>
            {tx('看看两个版本')}
          </button>
        </Row>
      ))}
      {copies.length > MOST && <Row label={tx('还有 {v0} 项', { v0: copies.length - MOST })} />}
      {shown && <VersionsDialog vault={vault} copy={shown} onClose={() => setShown(undefined)} />}
    </>
  );
}

/** Names the files of which the sync has put another version by. */
export function ConflictCopies({ count, onError }: { count: number; onError(error: unknown): void }) {
  const vault = useAppStore((app) => app.vault);
  const rev = useAppStore((app) => app.rev);
  const [copies, setCopies] = useState<FileCopy[]>([]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another count or a settled conflict means other copies
  useEffect(() => {
    // A failed listing goes to the caller's `onError`, and the rows keep the copies found before.
    if (vault) listCopies(vault.fs).then(setCopies, onError);
  }, [vault, count, rev]);
  return <CopyRows copies={copies} />;
}

/** Leads to the versions that programs such as Dropbox have left beside the library's files. */
export function CopiesNotice() {
  // The value is not used. Subscribing to it renders the notice again at each new `rev`, which
  // reads `copies` afresh even when the vault object is the same.
  useAppStore((app) => app.rev);
  const copies = useAppStore((app) => app.vault)?.copies ?? [];
  const [open, setOpen] = useState(false);
  // An open dialog stays when its last copy is settled; the notice goes once it is closed.
  if (copies.length === 0 && !open) return null;
  return (
    <div className="copies-notice">
      <button type="button" className="btn s" onClick={() => setOpen(true)}>
        <Files size={15} aria-hidden />
        {tx('冲突副本：{n} 个', { n: copies.length })}
      </button>
      {open && (
        <Modal
          title={tx('冲突副本：{n} 个', { n: copies.length })}
          width={520}
          closeButton
          onClose={() => setOpen(false)}
        >
          <p className="note">
            {tx('同步书库文件夹的程序（比如 Dropbox、OneDrive）在这些文件旁边留下了另一个版本，多半是别的电脑上写的。')}
          </p>
          <div className="rows">
            <CopyRows copies={copies} />
          </div>
        </Modal>
      )}
    </div>
  );
}
