import { isRecord, parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type FormEvent, useState } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { Modal } from '../../kit/controls/index.ts';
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
  const isOne = isRecord(parsed) && ('command' in parsed || 'url' in parsed);
  const ready = text.trim() !== '' && (!isOne || name.trim() !== '');

  function submit(event: FormEvent): void {
    event.preventDefault();
    mcp.importJson(text, name).then((names) => {
      useAppStore.getState().showToast(tx('加好了：{names}', { names: names.join(tx('、')) }));
      onDone(true);
    }, toastError);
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
        <div className="modal-actions">
          <button type="button" className="btn s" onClick={() => onDone(false)}>
            {tx('取消')}
          </button>
          <button type="submit" className="btn p" disabled={!ready}>
            {tx('添加')}
          </button>
        </div>
      </form>
    </Modal>
  );
}
