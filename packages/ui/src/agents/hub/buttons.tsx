/*
 * Small buttons shared by the hub's rows. Each takes its state from a store and hands the work to
 * the store, the clipboard helper or the terminal, so a row only supplies the command text.
 */
import { tx } from '@lumivane/core/i18n';
import { LoaderCircle } from 'lucide-react';
import { useAppStore } from '../../frame/app/index.ts';
import { copyText } from '../../kit/controls/index.ts';
import { hasTerminal, openTerminal } from '../coding/index.ts';
import { detectShells, useHub } from './store.ts';

/** It keeps the keyboard's focus while it is busy. */
export function DetectButton() {
  const busy = useHub((hub) => hub.detecting);
  // A disabled button would lose focus, so `aria-disabled` only marks it and the click handler
  // itself has to check `busy`.
  return (
    <button type="button" className="btn s" aria-disabled={busy} onClick={() => busy || detectShells(true)}>
      {busy && <LoaderCircle size={14} className="spin" aria-hidden />}
      {tx('重新检测')}
    </button>
  );
}

export function CopyCommandButton({ command }: { command: string }) {
  // The toast waits for the result of the copy, so a refused clipboard is reported too.
  const copy = async () => useAppStore.getState().showToast((await copyText(command)) ? tx('已复制') : tx('复制失败'));
  return (
    <button type="button" className="btn s" onClick={copy}>
      {tx('复制命令')}
    </button>
  );
}

/** Types the command into the built-in terminal, where there is one. The user runs it. */
export function TerminalButton({ command }: { command: string }) {
  if (!useAppStore(hasTerminal)) return null;
  return (
    <button type="button" className="btn s" onClick={() => openTerminal(command, { closeSettings: true })}>
      {tx('在终端里预填')}
    </button>
  );
}
