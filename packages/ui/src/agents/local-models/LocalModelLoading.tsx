/*
 * Shows a line with progress while a given model is loading, and nothing otherwise. The outer
 * component asks only when the local models change; the line it mounts also asks every second, so
 * the polling lasts no longer than the load is reported.
 */
import './local-models.css';

import type { LocalLoading } from '@lumivane/core/channels';
import { percentText, tx } from '@lumivane/core/i18n';
import { LoaderCircle, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/index.ts';
import { type LocalService, localService, useLocalAnswer } from './service.ts';

/**
 * Kept outside the components because `useLocalAnswer` starts over whenever the function changes.
 */
const askLoading = (local: LocalService) => local.loading();

/**
 * Without a percentage the elapsed milliseconds stand in as whole seconds: 12700 reads 12s, and a
 * negative value reads 0s.
 */
export const progressText = ({ pct, elapsed }: LocalLoading): string =>
  pct === null ? `${Math.max(0, Math.floor(elapsed / 1000))}s` : percentText(pct);

function Line({ reported, onCancel }: { reported: LocalLoading; onCancel?: () => void }) {
  // `reported` fills in until the first answer, and also when the answer is that nothing is
  // loading.
  const loading = useLocalAnswer(askLoading, 1000).value ?? reported;
  // The caller hears of it first and without waiting. A rejected cancel is ignored.
  function cancel(): void {
    onCancel?.();
    localService()
      ?.cancelLoad()
      .catch(() => {});
  }
  return (
    <div className="local-loading">
      <LoaderCircle className="spin" size={14} aria-hidden />
      <span role="status">{tx('正在加载 {name}…', { name: reported.name })}</span>
      <small>{progressText(loading)}</small>
      <IconButton label={tx('取消')} onClick={cancel}>
        <X size={14} />
      </IconButton>
    </div>
  );
}

/** A line with progress and a way to cancel, while this very model is being loaded. */
export function LocalModelLoading({ modelKey, onCancel }: { modelKey: string; onCancel?: () => void }) {
  const loading = useLocalAnswer(askLoading).value;
  return loading?.key === modelKey ? <Line reported={loading} onCancel={onCancel} /> : null;
}
