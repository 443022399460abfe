import { tx } from '@lumivane/core/i18n';
import type { MouseEvent } from 'react';

interface HeadSwitchProps {
  kind: 'mute' | 'solo';
  on: boolean;
  /** What it says of itself beyond its name. */
  title?: string;
  disabled: boolean;
  onClick(event: MouseEvent): void;
}

/** Mutes a strip or lets it sound alone, from its head. */
export function HeadSwitch({ kind, on, title, disabled, onClick }: HeadSwitchProps) {
  const label = kind === 'mute' ? tx('静音') : tx('独奏');
  return (
    <button
      type="button"
      className={`mu-th-btn mu-${kind}${on ? ' on' : ''}`}
      title={title ?? label}
      aria-label={label}
      aria-pressed={on}
      disabled={disabled}
      onClick={onClick}
    >
      {kind === 'mute' ? 'M' : 'S'}
    </button>
  );
}
