/*
 * Draws one shell as a row with its marks and actions, then the update card, the hints that suit
 * its state, and the settings when opened. Detection and login come in from the parent; the row
 * itself only keeps whether it is open. Before detection it shows a placeholder mark and no update
 * button, but the settings can already be opened.
 */
import type { CatalogShell, KvLogin, ShellInfo } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { InstallHintRow, LoginHintRow } from './hints.tsx';
import { ModelTierSection } from './ModelTierSection.tsx';
import { ShellSettingsForm } from './ShellSettingsForm.tsx';
import { ShellUpdateCard } from './ShellUpdateCard.tsx';
import { marksOf } from './texts.ts';
import { UpdateButton } from './UpdateButton.tsx';

interface ShellRowProps {
  shell: CatalogShell;
  /** Absent until it is detected. */
  info?: ShellInfo;
  login?: KvLogin;
}

/** A shell's state, what to do about it, and on request its settings. */
export function ShellRow({ shell, info, login }: ShellRowProps) {
  // The form and the model tiers are mounted only while this is true, so closing the row drops
  // unsaved edits and opening it loads the settings again.
  const [open, setOpen] = useState(false);
  const { id, name, install } = shell;
  // The login hint and the model tiers need a shell that works. The install hint goes by its own
  // list instead: it appears when `install.when` contains the detected state, so the catalog
  // decides which states call for it.
  const usable = info?.state === 'ok';
  return (
    <fieldset className="hub-shell" aria-label={name}>
      <div className="row">
        <span className="row-text">
          <span className="row-label">
            <b>{name}</b> <span className="hub-version">{info?.version}</span>
          </span>
          <span className="hub-marks">
            {(info ? marksOf(shell, info, login) : [{ text: tx('正在检测…') }]).map(({ text, tone }) => (
              <span key={text} className={tone && `hub-${tone}`}>
                {text}
              </span>
            ))}
          </span>
        </span>
        <span className="hub-actions">
          {info && <UpdateButton info={info} />}
          <button type="button" className="btn s hub-toggle" aria-expanded={open} onClick={() => setOpen(!open)}>
            {tx('设置')}
            <ChevronDown size={14} aria-hidden />
          </button>
        </span>
      </div>
      <ShellUpdateCard shell={shell} />
      {info && install?.when.includes(info.state) && <InstallHintRow hint={install} noacp={info.state === 'noacp'} />}
      {usable && login?.state === 'out' && shell.loginCommand && <LoginHintRow command={shell.loginCommand} />}
      {open && (
        <div className="hub-details">
          <ShellSettingsForm shell={shell} found={info?.path} />
          {usable && <ModelTierSection shell={id} name={name} />}
        </div>
      )}
    </fieldset>
  );
}
