import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { type FormEvent, useState } from 'react';

interface ConnectorTokenFormProps {
  /** `tokenUrl` is the page where the user creates an access token. */
  c: { name: string; tokenUrl?: string };
  busy: boolean;
  onSave: (token: string) => void;
  onCancel: () => void;
}

/** Takes the access token of a connector that signs in with one. */
export function ConnectorTokenForm({ c, busy, onSave, onCancel }: ConnectorTokenFormProps) {
  const [token, setToken] = useState('');
  const ready = !busy && token.trim() !== '';
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!ready) return;
    setToken('');
    onSave(token);
  };
  return (
    <form className="token-form" onSubmit={submit}>
      {c.tokenUrl && (
        <a href={c.tokenUrl} target="_blank" rel="noreferrer">
          {tx('去 {name} 生成访问令牌', { name: c.name })}
        </a>
      )}
      <input
        className="text-input"
        type="password"
        autoComplete="off"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: the form was opened to fill in this field
        autoFocus
        value={token}
        placeholder={tx('粘贴访问令牌')}
        aria-label={tx('粘贴访问令牌')}
        onChange={(event) => setToken(event.currentTarget.value)}
      />
      <div className="modal-actions">
        <button type="button" className="btn s" disabled={busy} onClick={onCancel}>
          {tx('取消')}
        </button>
        <button type="submit" className="btn p" disabled={!ready}>
          {busy && <LoaderCircle className="spin" size={14} aria-hidden />}
          {tx('保存')}
        </button>
      </div>
    </form>
  );
}
