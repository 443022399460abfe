/*
 * Shows the start page of an empty library, with buttons that lead to the dialog for a new set, to
 * a sample or to the sample sets. Choosing files goes through the platform's own picker first and
 * hands what was chosen to that same dialog. On the desktop the page also offers another library
 * folder and, if the present one holds other files, explains why they aren't shown.
 */
import { tx } from '@lumivane/core/i18n';
import { FilePlus2, FolderOpen, Plus, Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { SampleSetsButton } from '../download-samples/SampleSetsButton.tsx';
import { askInShelf } from '../open-dialog.ts';
import { openSample } from '../sample/open-sample.ts';
import { FirstDrawing } from './FirstDrawing.tsx';

async function beginWithFiles(): Promise<void> {
  const { platform, showToast } = useAppStore.getState();
  try {
    // Without a platform the list is empty, just as when nothing was chosen, and no dialog opens.
    const files = (await platform?.openFiles()) ?? [];
    if (files.length > 0) askInShelf({ kind: 'new', parent: null, files });
  } catch (error) {
    // Caught here because the button starts this without waiting for it, so no caller would hear
    // of the failure.
    showToast(cleanErrorText(error));
  }
}

/** Somebody who chooses a folder full of notes would look for them here in vain. */
function OtherFiles() {
  const vault = useAppStore((app) => app.vault);
  const [found, setFound] = useState(false);
  // Looks at the top level of the folder. Names with a leading dot don't count, so a folder with
  // nothing but hidden entries brings up no notice, and a listing that fails is passed over in
  // silence.
  useEffect(() => {
    let current = true;
    vault?.fs.list('').then(
      (entries) => current && setFound(entries.some(({ name }) => !name.startsWith('.'))),
      () => {},
    );
    return () => {
      // An answer that arrives after the vault has changed or the page has closed belongs to the
      // old folder and is dropped.
      current = false;
    };
  }, [vault]);
  if (!found) return null;
  return (
    <p className="first-others">
      {tx('这个文件夹里原有的文件都没有动，但书架只显示集合。要在这里读它们，先新建集合，再把文件放进集合。')}
    </p>
  );
}

/** What an empty library shows: what this is for, and the ways to begin. */
export function FirstStart() {
  const platform = useAppStore((app) => app.platform);
  const chooseVault = useAppStore((app) => app.chooseVault);
  // Locks the sample button while the sample is being opened, so a second click can't start it
  // twice.
  const [busy, setBusy] = useState(false);
  return (
    <div className="first-start">
      <FirstDrawing />
      <h2>{tx('从一份想读的东西开始')}</h2>
      <p>
        {platform?.shell === 'mobile'
          ? tx('读到要紧的地方，选中它、点一个颜色，它就成了脑图里的一张卡片。')
          : tx('把文件拖进来。读到要紧的地方，选中它、点一个颜色，它就成了脑图里的一张卡片。')}
      </p>
      <div className="first-actions">
        <button type="button" className="btn p" onClick={() => void beginWithFiles()}>
          <FilePlus2 size={16} aria-hidden />
          {tx('选择文件…')}
        </button>
        <button
          type="button"
          className="btn s"
          disabled={busy}
          onClick={() => {
            setBusy(true);
            // `finally` frees the button after a failure as well.
            void openSample().finally(() => setBusy(false));
          }}
        >
          <Sparkles size={16} aria-hidden />
          {tx('先看看示例')}
        </button>
        <button type="button" className="btn s" onClick={() => askInShelf({ kind: 'new', parent: null })}>
          <Plus size={16} aria-hidden />
          {tx('新建空集合')}
        </button>
        <SampleSetsButton />
      </div>
      {platform?.shell === 'desktop' && <OtherFiles />}
      {platform?.shell === 'desktop' && (
        <button type="button" className="first-place" onClick={() => void chooseVault()}>
          <FolderOpen size={14} aria-hidden />
          {tx('换一个书库位置…')}
        </button>
      )}
    </div>
  );
}
