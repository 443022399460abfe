/*
 * Offers two imports to those who may approve: a bot from a JSON file, and memories through a
 * dialog. A chosen file is parsed, sent to the local computer's bot host and answered with a
 * sentence for a toast. Success and failure both travel as that sentence, so the component needs
 * no error state of its own.
 */
import { type BotImported, SHARED_MEMORY } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useRef, useState } from 'react';
import { useAppStore, useMayDo } from '../../frame/app/index.ts';
import { Row, Section } from '../../kit/controls/index.ts';
import { askHost, botErrorText, connectBots, LOCAL_HOST } from '../store/index.ts';
import { MemoryImport } from './MemoryImport.tsx';

/** What has come along, and what of it waits. */
function importedText({ chats, routines, pendingRules }: BotImported): string {
  // Chats are named even when there are none, the other two only above zero. With 3 chats, 0
  // routines and 2 rules the text has two parts, for 3 and for 2.
  return [
    tx('{n} 段对话', { n: chats }),
    ...(routines > 0 ? [tx('{n} 个例行任务（暂停着）', { n: routines })] : []),
    ...(pendingRules > 0 ? [tx('{n} 条规则等你接受', { n: pendingRules })] : []),
  ].join(tx('，'));
}

/**
 * Resolves with the text to show in every case handled here, failures included, so the caller can
 * go straight on to clear its busy state.
 */
async function importFile(file: File): Promise<string> {
  let pack: unknown;
  try {
    // Parsed apart from the import, so that a file which isn't JSON gets its own message. JSON of
    // the wrong shape passes here and is left to the host.
    pack = JSON.parse(await file.text());
  } catch {
    return tx('这不是 Bot 的迁移包');
  }
  try {
    // The connection has to stand before the host is asked; a failure of either ends in the same
    // catch.
    await connectBots();
    const { entry, imported } = await askHost(LOCAL_HOST, 'bots.import', { pack });
    return tx('导入了「{name}」：{what}', { name: entry.bot.name, what: importedText(imported) });
  } catch (error) {
    return botErrorText(error);
  }
}

/** Brings bots, and what other assistants know of their owner. */
export function BotImport() {
  const picker = useRef<HTMLInputElement>(null);
  const [busy, setBusy] = useState(false);
  const [isOpen, setOpen] = useState(false);
  const mayImport = useMayDo('approve');
  if (!mayImport) return null;
  return (
    <Section
      title={tx('导入')}
      note={tx(
        '文件里的 Bot 不带权限过来：它的规则等你接受，职责说明等你确认，例行任务等你打开，它的对话和记忆算外部内容。',
      )}
    >
      <Row label={tx('导入 Bot')}>
        <button type="button" className="btn s" disabled={busy} onClick={() => picker.current?.click()}>
          {busy ? tx('正在导入…') : tx('选择文件…')}
        </button>
        <input
          ref={picker}
          type="file"
          accept=".json,application/json"
          aria-label={tx('导入 Bot')}
          hidden
          onChange={async ({ currentTarget }) => {
            const file = currentTarget.files?.[0];
            // A browser fires no change event when the same file is picked twice in a row, so the
            // field is emptied for another try. The file is taken out first, because this empties
            // the list too.
            currentTarget.value = '';
            if (!file) return;
            setBusy(true);
            useAppStore.getState().showToast(await importFile(file));
            setBusy(false);
          }}
        />
      </Row>
      <Row label={tx('导入记忆')} note={tx('别的助手记得的关于你的事')}>
        <button type="button" className="btn s" onClick={() => setOpen(true)}>
          {tx('开始导入')}
        </button>
      </Row>
      {isOpen && <MemoryImport memory={SHARED_MEMORY} onClose={() => setOpen(false)} />}
    </Section>
  );
}
