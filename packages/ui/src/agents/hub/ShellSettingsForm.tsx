/*
 * Edits a shell's program path, configuration directory and environment variables as plain text.
 * The stored settings are turned into a draft, every field writes to that draft, and saving parses
 * it back and starts a new detection. Refused values are reported below the fields.
 */
import type { CatalogShell, KvShellSettings } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type ChangeEvent, type SyntheticEvent, useEffect, useState } from 'react';
import { cleanErrorText } from '../../frame/app/index.ts';
import { corvash, detectShells } from './store.ts';
import { envText, parseEnvText, settingsRejectMessages } from './texts.ts';

type Draft = Record<keyof KvShellSettings, string>;

/**
 * A shell with nothing stored has no entry, so the default gives it empty text fields.
 */
const draftOf = ({ bin = '', configDir = '', env }: KvShellSettings = {}): Draft => ({
  bin,
  configDir,
  env: envText(env),
});

/** What is refused stays in its field, to be corrected. `found` is the executable in use. */
export function ShellSettingsForm({ shell: { id, configEnv }, found }: { shell: CatalogShell; found?: string }) {
  const [draft, setDraft] = useState<Draft>();
  const [status, setStatus] = useState<'saving' | 'saved'>();
  const [problems, setProblems] = useState<string[]>([]);

  // If loading fails the draft stays undefined. The fields are then read-only and `save` returns
  // early, so blank fields can't overwrite settings that were never read.
  useEffect(() => {
    corvash()
      .settings()
      .then(
        (all) => setDraft(draftOf(all[id])),
        (error) => setProblems([cleanErrorText(error)]),
      );
  }, [id]);

  async function save(event: SyntheticEvent): Promise<void> {
    event.preventDefault();
    // The button is only marked with `aria-disabled`, which doesn't stop a click or the Enter key,
    // so a second submit has to be caught here.
    if (!draft || status === 'saving') return;
    setStatus('saving');
    setProblems([]);
    try {
      const { settings, rejected } = await corvash().setSettings(id, { ...draft, env: parseEnvText(draft.env) });
      // Several refusals may give the same message, and the messages serve as React keys below, so
      // they must be unique.
      setProblems([...new Set(settingsRejectMessages(rejected))]);
      setStatus(rejected.length === 0 ? 'saved' : undefined);
      // Only a full success replaces the draft with the stored form. After a refusal the typed
      // text remains.
      if (rejected.length === 0) setDraft(draftOf(settings));
      // Runs after a partial refusal too, and isn't awaited, so the form is free again while
      // shells are being detected.
      void detectShells();
    } catch (error) {
      setStatus(undefined);
      setProblems([tx('没能保存：{reason}', { reason: cleanErrorText(error) })]);
    }
  }

  // Fields are read-only during a save, so the answer can't replace something typed in the
  // meantime. Any edit clears the saved note.
  const field = (name: keyof Draft) => ({
    className: 'text-input',
    spellCheck: false,
    value: draft?.[name] ?? '',
    readOnly: !draft || status === 'saving',
    onChange({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) {
      setDraft(draft && { ...draft, [name]: target.value });
      setStatus(undefined);
    },
  });

  return (
    <form className="hub-form" onSubmit={save}>
      <label>
        <span className="field-label">{tx('程序路径')}</span>
        <input {...field('bin')} placeholder={tx('留空则自动查找')} />
        {found && <span className="row-note">{tx('现在用的是 {path}', { path: found })}</span>}
      </label>
      {configEnv && (
        <label>
          <span className="field-label">{tx('配置目录')}</span>
          <input {...field('configDir')} placeholder={tx('留空则用它自己的默认目录')} />
          <span className="row-note">
            {tx('以 {name} 交给它；在终端里登录时也要设置这个变量', { name: configEnv })}
          </span>
        </label>
      )}
      <label>
        <span className="field-label">{tx('额外的环境变量')}</span>
        <textarea {...field('env')} rows={3} placeholder="NAME=value" />
        <span className="row-note">{tx('每行一个，例如网关地址或代理。令牌和密钥不会保存。')}</span>
      </label>
      {problems.map((problem) => (
        <p key={problem} className="hub-bad" role="alert">
          {problem}
        </p>
      ))}
      <span className="hub-actions">
        <span className="row-note" role="status">
          {status && (status === 'saved' ? tx('已保存') : tx('正在检测…'))}
        </span>
        <button type="submit" className="btn p" aria-disabled={!draft || status === 'saving'}>
          {tx('保存')}
        </button>
      </span>
    </form>
  );
}
