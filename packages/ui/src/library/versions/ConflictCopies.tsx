import { tx } from '@lumivane/core/i18n';
import type { FileCopy } from '@lumivane/core/library';
import { Files } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Modal, Row } from '../../kit/controls/index.ts';
import { listCopies } from './sync-copies.ts';
import { nameOfFile, nameOfSet } from './texts.ts';
import { VersionsDialog } from './VersionsDialog.tsx';

const MOST = 20;

/** Each copy with the way to both versions. */
function CopyRows({ copies }: { copies: readonly FileCopy[] }) {
  const vault = useAppStore((app) => app.vault);
  const [shown, setShown] = useState<FileCopy>();
  if (!vault) return null;
  return (
    <>
      {copies.slice(0, MOST).map((copy) => (
        <Row key={copy.path} label={nameOfFile(vault, copy.of)} note={nameOfSet(vault, copy.of)}>
          <button type="button" className="btn s" onClick={() => setShown(copy)}>
            {tx('看看两个版本')}
          </button>
        </Row>
      ))}
      {copies.length > MOST && <p className="note">{tx('还有 {v0} 项', { v0: copies.length - MOST })}</p>}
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
    if (vault) listCopies(vault.fs).then(setCopies, onError);
  }, [vault, count, rev]);
  return <CopyRows copies={copies} />;
}

/** Leads to the versions that programs such as Dropbox have left beside the library's files. */
export function CopiesNotice() {
  useAppStore((app) => app.rev);
  const copies = useAppStore((app) => app.vault)?.copies ?? [];
  const [open, setOpen] = useState(false);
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
