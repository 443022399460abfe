/*
 * A dialog that hands pasted JSON to the MCP interface and tells in a toast what was added,
 * replaced and left out. The text is also parsed here on each render, but only to see whether a
 * name must be asked for and which names the paste contains; the import gets the raw text. After
 * success the dialog reports that it is done, while a failure leaves it open with the text in
 * place.
 */
import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { FormActions, Modal } from '../../kit/controls/index.ts';
import { toastError, useMcp } from './use-mcp-rows.ts';

const EXAMPLE = `{
  "mcpServers": {
    "github": {
      "command": "npx",
      "args": ["-y", "@modelcontextprotocol/server-github"]
    }
  }
}`;

/** Adds servers from the JSON that their makers publish. */
export function McpPasteForm({ onDone }: { onDone: (added: boolean) => void }) {
  const mcp = useMcp();
  const [text, setText] = useState('');
  const [name, setName] = useState('');
  const parsed = parseJson(text);
  // Both the wrapped and the bare form are taken: `{"mcpServers": {"a": {}}}` and `{"a": {}}` each
  // give the map with the key `a`. Anything that is not an object counts as an empty map.
  const file = isRecord(parsed) ? (parsed.mcpServers ?? parsed) : undefined;
  const given = isRecord(file) ? file : {};
  // A `command` or `url` string at the top level means the settings of one server without its
  // name, so the user has to supply one.
  const isOne = typeof (given.command ?? given.url) === 'string';
  const ready = text.trim() !== '' && (!isOne || name.trim() !== '');

  async function add(): Promise<void> {
    // Has to be read before the import, since afterwards a replaced server could not be told from
    // a new one.
    const rows = await mcp.list(false);
    const had = new Set(rows.flatMap((row) => (row.source === 'app' ? row.name : [])));
    const added = await mcp.importJson(text, name);
    const list = (names: string[]) => ({ names: names.join(tx('、')) });
    const replaced = added.filter((each) => had.has(each));
    // For a single server the keys are its settings, such as `command` and `args`, and must not be
    // reported as names that were left out.
    const leftOut = isOne ? [] : Object.keys(given).filter((each) => !added.includes(each));
    const lines = [
      tx('加好了：{names}', list(added)),
      replaced.length > 0 && tx('替换了原来的：{names}', list(replaced)),
      leftOut.length > 0 &&
        tx('没有加：{names}（名字只能用英文字母、数字、- _ .，还要有 command 或 url）', list(leftOut)),
    ];
    useAppStore.getState().showToast(lines.filter(Boolean).join('\n'));
  }

  function submit(event: FormEvent): void {
    event.preventDefault();
    add().then(() => onDone(true), toastError);
  }

  return (
    <Modal title={tx('粘贴 MCP 配置')} width={520} onClose={() => onDone(false)}>
      <form className="server-form" onSubmit={submit}>
        <textarea
          className="text-input"
          rows={9}
          // biome-ignore lint/a11y/noAutofocus: the form was opened to paste into this field
          autoFocus
          spellCheck={false}
          aria-label={tx('粘贴 MCP 配置')}
          placeholder={EXAMPLE}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
        />
        {isOne && (
          <label>
            <span className="field-label">{tx('名字')}</span>
            <input className="text-input" value={name} onChange={(event) => setName(event.currentTarget.value)} />
          </label>
        )}
        <FormActions ok={tx('添加')} disabled={!ready} onCancel={() => onDone(false)} />
      </form>
    </Modal>
  );
}
