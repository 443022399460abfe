/*
 * Lets a user walk through the folders of a computer and choose one. `ComputerFolders` opens the
 * dialog while a question is pending and the platform can list remote folders. In `FolderChoice`
 * each button sets `path`, the effect fetches that folder's listing, and the listing decides what
 * is shown and where the next buttons lead. The dialog answers through `onDone`, with the chosen
 * path or with null when it is cancelled or closed.
 */
import './computer-folders.css';
import type { FolderListing } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { CornerLeftUp, Folder, House } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
import { useFolderQuestion } from './computer-folders.ts';

type ListDir = (path?: string) => Promise<FolderListing>;

/**
 * The separator is taken from the folder itself, since the computer's system may differ from this
 * device's. A root such as `/` already ends with one, so `home` gives `/home` and not `//home`.
 */
const below = (folder: string, name: string): string =>
  folder.endsWith('/') || folder.endsWith('\\')
    ? folder + name
    : `${folder}${folder.includes('\\') ? '\\' : '/'}${name}`;

function FolderChoice({ listDir, onDone }: { listDir: ListDir; onDone: (folder: string | null) => void }) {
  const showToast = useAppStore((app) => app.showToast);
  // What was asked for, while `listing` is what came back. Undefined leaves the choice of the
  // first folder to `listDir`.
  const [path, setPath] = useState<string>();
  const [listing, setListing] = useState<FolderListing>();
  useEffect(() => {
    // Answers may arrive out of order. One for a folder the user has already left must not replace
    // the newer listing.
    let current = true;
    listDir(path).then(
      (next) => current && setListing(next),
      (error) => showToast(cleanErrorText(error)),
    );
    return () => {
      current = false;
    };
  }, [listDir, path, showToast]);
  // A rejected request shows a toast and leaves the last listing in place. A listing with an
  // `error` is shown in the dialog instead and disables the confirm button, as does having no
  // listing yet.
  const { dirs = [], parent, home, error } = listing ?? {};
  return (
    <Modal title={tx('选择电脑上的项目文件夹')} width={460} onClose={() => onDone(null)}>
      <p className="computer-path">{listing?.path ?? '…'}</p>
      <div className="computer-folders">
        {parent && (
          <button type="button" onClick={() => setPath(parent)}>
            <CornerLeftUp size={16} aria-hidden />
            {tx('上一层')}
          </button>
        )}
        {home && home !== listing?.path && (
          <button type="button" onClick={() => setPath(home)}>
            <House size={16} aria-hidden />
            {tx('个人文件夹')}
          </button>
        )}
        {dirs.map((name) => (
          <button key={name} type="button" onClick={() => setPath(below(listing!.path, name))}>
            <Folder size={16} aria-hidden />
            {name}
          </button>
        ))}
        {listing && !error && dirs.length === 0 && <p className="note">{tx('这里没有子文件夹')}</p>}
        {error && <p role="alert">{error === 'missing' ? tx('这个文件夹不在了') : tx('这个文件夹读不了')}</p>}
      </div>
      <div className="modal-actions">
        <button type="button" className="btn s" onClick={() => onDone(null)}>
          {tx('取消')}
        </button>
        <button type="button" className="btn p" disabled={!listing || !!error} onClick={() => onDone(listing!.path)}>
          {tx('用这个文件夹')}
        </button>
      </div>
    </Modal>
  );
}

/** Shows while a phone's user looks for a folder on the computer. */
export function ComputerFolders() {
  const asking = useFolderQuestion((state) => state.asking);
  const listDir = useAppStore((app) => app.platform?.viaRemote?.listDir);
  // Without a question the dialog is unmounted, so the next one starts with no path or listing
  // from before.
  return asking && listDir ? <FolderChoice listDir={listDir} onDone={asking.done} /> : null;
}
