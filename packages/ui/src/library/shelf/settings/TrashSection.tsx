import { langTag, tx } from '@lumivane/core/i18n';
import type { VaultFS } from '@lumivane/core/library';
import { useCallback, useEffect, useState } from 'react';
import { cleanErrorText, useAppStore } from '../../../frame/app/index.ts';
import { ConfirmDialog, Section } from '../../../kit/controls/index.ts';

const TRASH = '.trash';
const SHOWN = 12;

/** The name of what was deleted, with the moment at its end written for people. */
const readable = (name: string): string =>
  name.replace(/(^| )(\d{4}-\d\d-\d\dT\d\d)-(\d\d)-(\d\d)-\d+Z$/, (_, before, hour, minute, second) => {
    const time = new Date(`${hour}:${minute}:${second}Z`);
    return `${before && ' · '}${time.toLocaleString(langTag(), { dateStyle: 'medium', timeStyle: 'short' })}`;
  });

/** Removes a folder with everything in it, also from a store in the browser, which knows single entries only. */
async function removeFolder(fs: VaultFS, path: string): Promise<void> {
  await fs.remove(path);
  for (const { name, dir } of await fs.list(path)) {
    const inside = `${path}/${name}`;
    if (dir) await removeFolder(fs, inside);
    await fs.remove(dir ? `${inside}/.dir` : inside);
  }
}

/** What was deleted from the library, until it is emptied for good. */
export function TrashSection() {
  const vault = useAppStore((app) => app.vault);
  const showToast = useAppStore((app) => app.showToast);
  const [names, setNames] = useState<string[] | null>(null);
  const [asking, setAsking] = useState(false);
  const [emptying, setEmptying] = useState(false);
  const read = useCallback(async () => {
    const entries = await Promise.resolve(vault?.fs.list(TRASH)).catch(() => []);
    setNames((entries ?? []).map(({ name }) => name));
  }, [vault]);
  useEffect(() => void read(), [read]);

  const empty = async () => {
    setEmptying(true);
    try {
      if (vault) await removeFolder(vault.fs, TRASH);
      showToast(tx('回收库已清空'));
    } catch (error) {
      showToast(tx('没清空：{message}', { message: cleanErrorText(error) }));
    }
    setEmptying(false);
    await read();
  };

  const count = names?.length ?? 0;
  return (
    <Section title={tx('回收库')}>
      <div className="trash">
        {count === 0 && <p className="note">{names === null ? tx('正在读取…') : tx('回收库是空的。')}</p>}
        {count > 0 && (
          <ul>
            {names?.slice(0, SHOWN).map((name) => (
              <li key={name}>{readable(name)}</li>
            ))}
            {count > SHOWN && <li className="note">{tx('还有 {v0} 项', { v0: count - SHOWN })}</li>}
          </ul>
        )}
        <button type="button" className="btn s red" disabled={emptying || count === 0} onClick={() => setAsking(true)}>
          {emptying ? tx('正在清空…') : tx('清空回收库')}
        </button>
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
