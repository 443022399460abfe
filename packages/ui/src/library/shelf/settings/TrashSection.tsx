/*
 * Lists what lies in the trash folder, puts single entries back and empties the whole after a
 * question. `read` is the one source of the list: it runs on mounting, when the library or
 * `isWhole` changes, and after every attempt to restore or empty, so the display follows the
 * files.
 */
import { tx } from '@lumivane/core/i18n';
import type { VaultFS } from '@lumivane/core/library';
import { useCallback, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { ConfirmDialog, Section } from '../../../kit/controls/index.ts';
import { RemovedBySync } from '../../versions/index.ts';
import { TRASH, type Trashed, trashedIn } from './trashed.ts';

/**
 * Entries shown before the rest is asked for; with 15 in the trash, the button offers the other 3.
 */
const SHOWN = 12;

/** Removes a folder with everything in it, also from a store in the browser, which knows single entries only. */
async function removeFolder(fs: VaultFS, path: string): Promise<void> {
  // Whatever this call leaves behind is listed next and removed piece by piece.
  await fs.remove(path);
  for (const { name, dir } of await fs.list(path)) {
    const inside = `${path}/${name}`;
    if (dir) await removeFolder(fs, inside);
    // The recursion has dealt with a subfolder's contents, so only its `.dir` entry is left to
    // remove; a file goes by its own path.
    await fs.remove(dir ? `${inside}/.dir` : inside);
  }
}

/** What was deleted from the library, until it is emptied for good. */
export function TrashSection() {
  const vault = useAppStore((app) => app.vault);
  const showToast = useAppStore((app) => app.showToast);
  /** Only those in sight are read. */
  const [items, setItems] = useState<Trashed[] | null>(null);
  const [count, setCount] = useState(0);
  // Setting it gives `read` a new identity, and so the effect reads again, this time without a
  // limit.
  const [isWhole, setWhole] = useState(false);
  const [asking, setAsking] = useState(false);
  const [emptying, setEmptying] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const read = useCallback(async () => {
    // No library and a failed listing both count as an empty trash.
    const entries = (await Promise.resolve(vault?.fs.list(TRASH)).catch(() => [])) ?? [];
    // An entry that cannot be read keeps its folder name and gets no restore button, so it does
    // not make the whole list fail.
    const label = ({ name }: { name: string }) =>
      trashedIn(vault!, name).catch((): Trashed => ({ folder: name, label: name }));
    setItems(await Promise.all(entries.slice(0, isWhole ? undefined : SHOWN).map(label)));
    setCount(entries.length);
  }, [vault, isWhole]);
  useEffect(() => void read(), [read]);

  const empty = async () => {
    setEmptying(true);
    try {
      if (vault) await removeFolder(vault.fs, TRASH);
      showToast(tx('回收库已清空'));
    } catch (error) {
      showToast(tx('没清空：{message}', { message: cleanErrorText(error) }));
    }
    // Reached after a failure as well; the new reading then shows what is still there.
    setEmptying(false);
    await read();
  };

  // `isBusy` blocks all the restore buttons until the list has been read again, so none can act on
  // an entry that has just left the trash.
  const putBack = async (restore: () => Promise<unknown>) => {
    setBusy(true);
    await restore().catch((error) => showToast(cleanErrorText(error)));
    await read();
    setBusy(false);
  };

  return (
    <Section title={tx('回收库')}>
      <div className="trash">
        {count === 0 && <p className="note">{items === null ? tx('正在读取…') : tx('回收库是空的。')}</p>}
        {count > 0 && (
          <ul>
            {items?.map(({ folder, label, restore }) => (
              <li key={folder}>
                <span>{label}</span>
                {restore && (
                  <button type="button" className="btn s" disabled={isBusy} onClick={() => void putBack(restore)}>
                    {tx('放回去')}
                  </button>
                )}
              </li>
            ))}
            {count > SHOWN && !isWhole && (
              <li>
                <button type="button" className="btn s" onClick={() => setWhole(true)}>
                  {tx('还有 {v0} 项', { v0: count - SHOWN })}
                </button>
              </li>
            )}
          </ul>
        )}
        <button type="button" className="btn s red" disabled={emptying || count === 0} onClick={() => setAsking(true)}>
          {emptying ? tx('正在清空…') : tx('清空回收库')}
        </button>
        <RemovedBySync />
      </div>
      {asking && (
        <ConfirmDialog
          title={tx('清空回收库')}
          message={`${tx('永久删除回收库里的 {length} 项？', { length: count })}\n${tx('删掉就找不回来了，之前删除的集合、原文也不能再用撤销恢复。')}`}
          ok={tx('删除')}
          danger
          onDone={(confirmed) => {
            setAsking(false);
            if (confirmed) void empty();
          }}
        />
      )}
    </Section>
  );
}
